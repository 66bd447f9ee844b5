import { NOTIFY_DEFAULTS, type NotifySettings } from '../../../shared/bridge/shell.ts';
import { type Fields, fields } from '../../../shared/fields.ts';
import type { Flags } from '../flags.ts';

/** Read anew for every decision, so a change counts at once. */
export function notifySettings(flags: Flags): NotifySettings {
  const settings: Fields = {};
  for (const [name, fallback] of Object.entries(NOTIFY_DEFAULTS)) {
    const stored = flags.getFlag(`notify.${name}`);
    if (typeof fallback === 'string') settings[name] = stored ?? fallback;
    else settings[name] = fallback ? stored !== '0' : stored === '1';
  }
  return settings as NotifySettings;
}

/** Applies the fields that have their type; anything else stays as it was. */
export function changeNotifySettings(flags: Flags, patch: unknown): NotifySettings {
  const changes = fields(patch);
  for (const [name, fallback] of Object.entries(NOTIFY_DEFAULTS)) {
    const value = changes[name];
    if (typeof value !== typeof fallback) continue;
    flags.setFlag(`notify.${name}`, typeof value === 'boolean' ? (value ? '1' : '0') : String(value));
  }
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
