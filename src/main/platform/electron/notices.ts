import { randomUUID } from 'node:crypto';
import { app, Notification } from 'electron';
import { keep } from '../../../shared/maps.ts';
import { cleanDocText, xmlEsc } from '../../../shared/office/text.ts';
import type { Notice } from '../types.ts';

/** The notification centre keeps fewer. */
const NOTICES_HELD = 100;

const asXml = (text: string) => xmlEsc(cleanDocText(text));

/** Of a notice in the notification centre, Windows hands back what stands in `launch`, which is empty by itself. */
const toast = (id: string, { title, body, silent }: Pick<Notice, 'title' | 'body' | 'silent'>) =>
  `<toast launch="type=click&amp;tag=${id}"><visual><binding template="ToastGeneric">` +
  `<text>${asXml(title)}</text><text>${asXml(body)}</text></binding></visual><audio silent="${silent}"/></toast>`;

/** Shows notices, and knows them again when they are clicked; `raise` is for one of an earlier run. */
export function createElectronNotices(raise: () => void): (notice: Notice) => void {
  /** By ids that Windows tells with a click. One that nothing holds is collected, and its own event lost. */
  const held = new Map<string, { notice: Notification } & Pick<Notice, 'about' | 'click'>>();
  /** One click may be told in both ways. */
  function clicked(id: string) {
    const known = held.get(id);
    const click = known?.click;
    if (known) known.click = undefined;
    click?.();
  }
  void app.whenReady().then(() => {
    // Windows alone has this. Of a notice that has left the screen, or of an earlier run, it is all that is told.
    Notification.handleActivation?.(({ arguments: told }) => {
      const id = [...held.keys()].find(known => told.includes(known));
      if (id) clicked(id);
      else raise();
    });
  });

  return ({ about, click, ...texts }) => {
    for (const [id, earlier] of held) {
      if (!about || earlier.about !== about) continue;
      held.delete(id); // one that has left the screen isn't told as closed again
      earlier.notice.close();
    }
    const id = randomUUID();
    const notice = new Notification({ ...texts, id, toastXml: toast(id, texts) });
    const forget = () => void held.delete(id);
    keep(held, id, { notice, about, click }, NOTICES_HELD);
    notice.on('click', () => clicked(id));
    // After its time on the screen it lies in the notification centre, where it can still be clicked.
    notice.on('close', ({ reason }) => reason !== 'timedOut' && forget());
    notice.on('failed', forget);
    notice.show();
  };
}
