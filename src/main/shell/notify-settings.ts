import type { NotifySettings } from '../../shared/bridge/shell.ts';
import { fields } from '../../shared/fields.ts';

/** The store's settings: text by key, kept across starts. */
export interface Flags {
  getFlag(key: string): string | undefined;
  setFlag(key: string, value: string): void;
}

/** Read anew for every decision, so a change counts at once. */
export const notifySettings = (flags: Flags): NotifySettings => ({
  enabled: flags.getFlag('notify.enabled') !== '0',
  sound: flags.getFlag('notify.sound') !== '0',
  hideContent: flags.getFlag('notify.hideContent') === '1',
  dnd: flags.getFlag('notify.dnd') ?? '',
  briefing: flags.getFlag('notify.briefing') !== '0',
});

/** Applies the fields that have their type; anything else stays as it was. */
export function changeNotifySettings(flags: Flags, patch: unknown): NotifySettings {
  const changes = fields(patch);
  for (const name of ['enabled', 'sound', 'hideContent', 'briefing'])
    if (typeof changes[name] === 'boolean') flags.setFlag(`notify.${name}`, changes[name] ? '1' : '0');
  if (typeof changes.dnd === 'string') flags.setFlag('notify.dnd', changes.dnd);
  return notifySettings(flags);
}

/** Whether the local time of day lies in the quiet hours "HH:MM-HH:MM"; the end is outside. */
export function inDnd(quietHours: string, now: Date): boolean {
  const times = /^(\d\d):(\d\d)-(\d\d):(\d\d)$/.exec(quietHours)?.slice(1).map(Number);
  if (!times) return false;
  const [startHour, startMinute, endHour, endMinute] = times as [number, number, number, number];
  const start = startHour * 60 + startMinute;
  const end = endHour * 60 + endMinute;
  const minute = now.getHours() * 60 + now.getMinutes();
  return start <= end ? minute >= start && minute < end : minute >= start || minute < end;
}
