/** What the user says about themselves to the office: name, birthday and picture. */
import { isBday } from '../../shared/birthday.ts';
import { commonYear } from '../../shared/clock.ts';
import type { PublicIdentity } from '../../shared/people.ts';
import { API, answerOf, state, stateChanged } from '../state.ts';
import { askDialog, askModal } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';

/** Takes over what a change has made of the own device, and shows it everywhere. */
async function changeMe(asked: Promise<PublicIdentity>) {
  const identity = await answerOf(asked);
  if (state.me && identity) Object.assign(state.me, { bday: undefined }, identity);
  stateChanged();
}

export async function rename() {
  const name = await askModal({
    title: t('rename.title'),
    desc: t('rename.desc'),
    value: state.me?.name,
    act: t('modal.save'),
  });
  if (name) await changeMe(API.setName(name));
}

/** A new user would stay "nvan02" for the whole office. Whoever has no time to answer is asked at the next start. */
export async function askFirstName() {
  const { me } = state;
  if (!me?.unnamed) return;
  const question = {
    title: t('rename.firstTitle'),
    desc: t('rename.firstDesc'),
    value: me.name,
    act: t('modal.save'),
    mayBeEmpty: true,
  };
  let name: string | null;
  do name = await askModal(question);
  while (name === ''); // it stands there again, as the others would go on seeing it
  if (name) await changeMe(API.setName(name));
}

/** Asks again until the answer is a birthday, or none, which takes it away. */
export async function changeBday() {
  const ask = async (more: { desc: string; value?: string; invalid?: boolean }) => {
    const question = {
      title: t('bday.title'),
      placeholder: t('bday.placeholder'),
      act: t('modal.save'),
      mayBeEmpty: true,
    };
    const answer = await askModal({ ...question, ...more });
    return answer?.replace(/[/.]/g, '-').replace(/(?<=-)\d{4}$/, year => String(commonYear(Number(year))));
  };
  let answer = await ask({ desc: t('bday.desc'), value: state.me?.bday });
  while (answer && !isBday(answer))
    answer = await ask({ desc: t('bday.invalid'), value: answer, invalid: true });
  if (answer !== undefined) await changeMe(API.setBday(answer || null));
}

/** Lets the user choose a picture and see it as the others will; another one can be chosen as often as wanted. */
export async function pickAvatar() {
  for (;;) {
    const picked = await answerOf(API.pickAvatarPreview());
    if (!picked) return;
    const answer = await askAvatarPreview(picked.dataUrl);
    if (answer === 'use') await changeMe(API.confirmAvatar(picked.dataUrl));
    if (answer !== 'reselect') return;
  }
}

const askAvatarPreview = (dataUrl: string) =>
  askDialog<'reselect' | 'use'>(
    {
      title: t('avatarPreview.title'),
      body: html`
        <span class="avatar avatar-preview"><img src="${dataUrl}" alt=""></span>
        <p class="dialog-text">${t('avatarPreview.desc')}</p>
      `,
    },
    [
      { text: t('avatarPreview.reselect'), answer: () => 'reselect' },
      { text: t('modal.cancel') },
      { text: t('avatarPreview.use'), look: 'solid', answer: () => 'use' },
    ],
  );
