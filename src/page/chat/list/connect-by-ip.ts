/** For networks that block the broadcasts by which devices find each other. */
import { heardSince } from '../../shell/diagnosis.ts';
import { API } from '../../state.ts';
import { askModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';

/** A device that is there answers in much less. */
const ANSWERS_WITHIN_MS = 4_000;

const isAddress = (text: string) =>
  /^\d{1,3}(\.\d{1,3}){3}$/.test(text) && text.split('.').every(part => Number(part) < 256);

/** Asks again until the answer is an address, and says what came of it. */
export async function connectByIp() {
  const question = { title: t('scan.title'), placeholder: t('scan.placeholder'), act: t('scan.connect') };
  let ip = await askModal({ ...question, desc: t('scan.desc') });
  while (ip && !isAddress(ip))
    ip = await askModal({ ...question, desc: t('scan.invalid'), value: ip, invalid: true });
  if (!ip) return;
  const asked = Date.now();
  await API.addManualIp(ip);
  const name = await whoAnswers(ip, asked);
  appToast(name ? t('scan.found', { name }) : t('scan.noAnswer', { ip }));
}

async function whoAnswers(ip: string, since: number): Promise<string | undefined> {
  while (Date.now() < since + ANSWERS_WITHIN_MS) {
    const found = (await heardSince(since)).find(peer => peer.ip === ip && peer.online);
    if (found) return found.name;
  }
}
