export interface EventPrefill {
  title?: string;
  at?: number;
  place?: string;
  /** Let the user choose where the event goes; else the open chat. */
  pickChat?: boolean;
}
export async function openEventModal(_prefill: EventPrefill = {}) {}
