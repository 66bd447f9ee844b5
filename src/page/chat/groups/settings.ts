/** A group's name and picture. */
import { avatar } from '../../people.ts';
import { API, type ChatRecord, isDemo } from '../../state.ts';
import { openDialog } from '../../ui/dialogs.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { tellDemo } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { changeGroup } from './change.ts';
import './groups.css';

export function openGroupSettings(group: ChatRecord) {
  const change = t('group.avatarTitle');
  const { body } = openDialog({
    title: t('group.settingsTitle'),
    body: html`
      <div class="group-look">
        <button id="groupAvatar" title="${change}" aria-label="${change}"></button>
        <label class="field">${t('group.namePlaceholder')}<input class="input" id="groupName" value="${group.name}"></label>
      </div>
      <p class="meta">${t('group.avatarAtOnce')}</p>
    `,
    actions: [{ text: t('modal.cancel') }, { text: t('group.save'), look: 'solid', press: rename }],
  });
  const drawAvatar = () =>
    render(body.querySelector('#groupAvatar')!, html`${avatar(group)}<i>${icon('camera', 14)}</i>`);
  drawAvatar();
  on(body, 'click', {
    '#groupAvatar': async () => {
      if (isDemo) return tellDemo();
      await changeGroup(API.setGroupAvatar(group.id));
      drawAvatar();
    },
  });

  function rename() {
    const name = typed(body.querySelector('input')!).trim();
    return name && name !== group.name ? changeGroup(API.renameGroup(group.id, name)) : undefined;
  }
}
