import type { StoredMessage } from '../../src/shared/messages/kinds.ts';
import { createRandom } from '../kit/random.ts';

const { random } = createRandom(7);
const WORDS =
  'xin chào mọi người hôm nay chúng ta họp lúc báo cáo doanh thu tháng mười đã gửi nhờ anh chị kiểm tra giúp em với file đính kèm dự án khách hàng hợp đồng thanh toán meeting report'.split(
    ' ',
  );
const SENTENCES = Array.from({ length: 5000 }, () =>
  Array.from({ length: 5 + random(35) }, () => WORDS[random(WORDS.length)]).join(' '),
);
const sentence = () => SENTENCES[random(SENTENCES.length)];

/** Every fourth chat is a group of the twelve devices from its number on. */
const isGroup = (chat: number) => chat % 4 === 0;
export const groupsOf = (device: number) =>
  Array.from({ length: 12 }, (_, i) => (device + 200 - i) % 200).filter(isGroup);

/** What an office writes: mostly texts, to some chats more than to others. */
export function write(i: number): StoredMessage {
  const chat = Math.min(random(200), random(200));
  const out = random(2) === 0;
  const members = Array.from({ length: 12 }, (_, member) => `device-${(chat + member) % 200}`);
  const about = `t${i - random(2000)}`;
  const [kind, payload] = ((): [StoredMessage['kind'], object] => {
    const share = random(100);
    if (share < 3)
      return ['task', { task: { taskId: `t${i}`, title: sentence(), deadline: 1.7e12 + random(1e9) } }];
    if (share < 6) return ['task-update', { taskUpdate: { taskId: about, status: 'done' } }];
    if (share < 8)
      return ['event', { event: { eventId: `e${i}`, title: sentence(), at: 1.7e12 + random(1e9) } }];
    if (share < 14) return ['reaction', { reaction: { refId: about, emoji: '👍', on: true } }];
    return ['text', {}];
  })();
  return {
    id: `${String(i).padStart(8, '0')}-8d1c-4f0e-9a51-0c9f5e1b7a42`,
    peerId: isGroup(chat) ? `group-${chat}` : `device-${chat}`,
    out,
    ts: 1.6e12 + i * 60_000,
    kind,
    text: kind === 'text' ? sentence() : '',
    state: out ? 'read' : 'delivered',
    ...(out && isGroup(chat) && { delivery: Object.fromEntries(members.map(member => [member, true])) }),
    ...(!out && isGroup(chat) && { from: members[random(12)], senderName: 'Nguyễn Thị Hồng Nhung' }),
    ...payload,
  } as StoredMessage;
}
