import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openDemo } from '../../../test/kit/demo.ts';
import { withoutBrowser } from '../../../test/kit/page.ts';
import '../../../test/kit/page-texts.ts';

const { addDays, atTime, momentOf, momentText, nextFullHour } = await import('./moment.ts');

declare const ui: typeof import('./moment.ts') & typeof import('./html.ts') & typeof import('./render.ts');

const at = (text: string) => new Date(text).getTime();
const NOW = at('2026-03-10T14:20');

test('an event begins at the next full hour, which may be tomorrow', () => {
  assert.equal(nextFullHour(NOW), '2026-03-10T15:00');
  assert.equal(nextFullHour(at('2026-12-31T23:30')), '2027-01-01T00:00');
});

test('presets change only their part of what the field holds', () => {
  assert.equal(addDays('2026-03-10T14:00', 1, NOW), '2026-03-11T14:00');
  assert.equal(addDays('2026-02-28T14:00', 1, NOW), '2026-03-01T14:00');
  assert.equal(addDays('', 0, NOW), '2026-03-10T09:00');
  assert.equal(atTime('2026-03-12T14:00', '13:30', NOW), '2026-03-12T13:30');
  assert.equal(atTime('', '09:00', NOW), '2026-03-10T09:00');
});

test('an empty field is no time, and no time is an empty field', () => {
  assert.equal(momentOf(''), undefined);
  assert.equal(momentText(undefined), '');
  assert.equal(momentOf(momentText(NOW)), NOW);
});

test('a day is typed before its month, and 22 as the hour, also in an English browser', {
  skip: withoutBrowser,
}, async t => {
  for (const [locale, moment] of [
    ['vi', '220002032027'],
    ['en', '020320272200'], // the hour goes behind the year, not into it
  ] as const) {
    const page = await openDemo(t, ['ui/moment.ts', 'ui/html.ts', 'ui/render.ts'], { locale });
    await page.evaluate(() => {
      const { html, momentField, dateField, timeField } = ui;
      const fields = [momentField, dateField, timeField].map(field => html`<input ${field}>`);
      ui.render(document.querySelector('#overlays')!, html`${fields}`);
    });
    const typed = [];
    for (const [i, keys] of [moment, '02032027', '2200'].entries()) {
      const field = page.locator('#overlays > input').nth(i);
      await field.focus();
      await page.keyboard.type(keys);
      typed.push(await field.inputValue());
    }
    assert.deepEqual(typed, ['2027-03-02T22:00', '2027-03-02', '22:00'], locale);
  }
});
