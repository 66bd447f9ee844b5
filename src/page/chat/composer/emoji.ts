/** The emoji panel of the composer, and the grid it shares with the reaction picker. */
import { html } from '../../ui/html.ts';
import { openPopup, type Place, type Popup } from '../../ui/menu.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { insertAtEnd } from './writing.ts';

const EMOJIS = (
  '😀 😂 🤣 😊 😍 🥰 😘 😎 🤔 😴 😢 😭 😡 🥳 🤗 🙄 👍 👎 👌 ✌️ ' +
  '🙏 👏 💪 🤝 ❤️ 💔 🔥 ⭐ ✅ ❌ 🎉 🎂 ☕ 🍺 🍜 ⚽ 💻 📁 📌 🚀'
).split(' ');

/** Shows emoji to choose from in rows of eight; the arrow keys walk through them. */
export function openEmojiGrid(
  emojis: readonly string[],
  at: Place,
  label: string,
  choose: (emoji: string) => unknown,
): Popup | null {
  const popup = openPopup(
    html`<div class="emoji-grid" data-steps role="group" aria-label="${label}">
      ${emojis.map(emoji => html`<button data-emoji="${emoji}">${emoji}</button>`)}
    </div>`,
    at,
    'emoji-panel',
  );
  if (!popup) return null;
  const buttons = [...popup.element.querySelectorAll('button')];
  on(popup.element, 'click', { '[data-emoji]': button => choose(button.dataset.emoji!) });
  on(popup.element, 'keydown', {
    button: (button, event) => {
      const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -8, ArrowDown: 8 }[event.key];
      if (!step) return;
      event.preventDefault();
      buttons[buttons.indexOf(button as HTMLButtonElement) + step]?.focus();
    },
  });
  buttons[0]?.focus();
  return popup;
}

/** Stays open, so that several can be chosen; each goes to the end of the text. */
export function toggleEmojiPanel(button: HTMLElement) {
  openEmojiGrid(EMOJIS, button, t('composer.emojiTitle'), emoji => insertAtEnd(emoji));
}
