/** The people and conversations of the demo, in Vietnamese in every language of the interface. */
import { SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type {
  AnyPayload,
  MessageKind,
  StoredFile,
  StoredMessage,
  TaskBody,
  TaskStatus,
} from '../../shared/messages/kinds.ts';
import type { GroupInfo, PeerEntry } from '../../shared/people.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../shared/units.ts';

export const ME = 'demo-device';
export const NOTE = 'demo-note';

const opened = Date.now();
const ago = (minutes: number) => opened - minutes * MINUTE_MS;
const birthday = (date: Date) => `${date.getDate()}-${date.getMonth() + 1}`;

const peer = (deviceId: string, name: string, host: number, awayMinutes = 0, bday?: string): PeerEntry => ({
  deviceId,
  name,
  ip: `192.168.1.${host}`,
  chatPort: 45455,
  online: awayMinutes === 0,
  lastSeen: ago(awayMinutes),
  bday,
});

export const PEERS: PeerEntry[] = [
  peer('2', 'Nguyễn Thị Phương Thảo', 42),
  peer('4', 'Trần Quốc Đạt', 37),
  peer('5', 'Công Tằng Tôn Nữ Quỳnh Trang', 61, 25),
  peer('7', 'Đặng Thuỳ Linh', 53, 120),
  peer('8', 'Phạm Hoàng Gia Bảo', 28, 0, birthday(new Date())),
];

const member = (deviceId: string) => ({
  deviceId,
  name: PEERS.find(person => person.deviceId === deviceId)?.name ?? 'Tôi',
});
const group = (groupId: string, name: string, members: string[], createdBy: string): GroupInfo => ({
  groupId,
  name,
  createdBy,
  createdTs: ago(60 * 24 * 30),
  members: members.map(member),
  admins: [ME],
});

export const GROUPS: GroupInfo[] = [
  group('3', 'Dời văn phòng lên tầng 7', [ME, '2', '4', '5', '8'], '4'),
  group('6', 'Ăn trưa tầng 6', [ME, '2', '4', '7', '8'], '7'),
];

export const PINNED = ['2'];
/** How many of the newest messages come in while the page starts, and so count as unread. */
export const UNREAD = new Map([
  ['announce', 1],
  ['2', 2],
  ['3', 5],
]);

type Draft = Partial<AnyPayload> & Partial<Omit<StoredMessage, 'kind'>> & { kind?: MessageKind };
const log: StoredMessage[] = [];
function said(peerId: string, minutesAgo: number, from: string, text: string, more: Draft = {}) {
  const out = from === ME;
  const isGroup = GROUPS.some(({ groupId }) => groupId === peerId);
  const message = {
    id: `mock-${log.length + 1}`,
    peerId,
    out,
    ts: ago(minutesAgo),
    kind: 'text',
    text,
    state: 'read',
    ...(isGroup && !out && { from, senderName: member(from).name }),
    ...more,
  } as StoredMessage;
  log.push(message);
  return message;
}

const file = (name: string, size: number, mime: string, more: Partial<StoredFile> = {}): StoredFile => ({
  fileId: `demo-file-${name}`,
  name,
  size,
  mime,
  fstate: 'done',
  received: size,
  ...more,
});

/** A small drawing stands for a photo. */
const photo = (name: string, wall: string, floor: string) =>
  file(name, 1_840_000, 'image/jpeg', {
    thumb: `data:image/svg+xml,${encodeURIComponent(
      `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="440"><rect width="640" height="440" fill="${wall}"/><path d="M0 440 160 290h320l160 150z" fill="${floor}"/><rect x="230" y="90" width="180" height="120" fill="#dfe9ee" stroke="#fff" stroke-width="10"/></svg>`,
    )}`,
  });

/** A task that was given days ago, and has been worked on since. */
function gave(
  peerId: string,
  from: string,
  task: Omit<TaskBody, 'taskId' | 'assigneeName' | 'checklist'>,
  status: TaskStatus = 'open',
  steps: { done?: string[]; open?: string[] } = {},
) {
  const taskId = `demo-task-${log.length}`;
  const item = (done: boolean) => (text: string) => ({ id: `step-${text.length}-${done}`, text, done });
  const checklist = [...(steps.done ?? []).map(item(true)), ...(steps.open ?? []).map(item(false))];
  const assigneeName = task.assignee && member(task.assignee).name;
  const body = { ...task, taskId, assigneeName, checklist: checklist.length ? checklist : undefined };
  said(peerId, 5 * 24 * 60, from, task.title, { kind: 'task', task: body });
  if (status !== 'open')
    said(peerId, 4 * 24 * 60, from, '', { kind: 'task-update', taskUpdate: { taskId, status } });
}

gave('4', '4', {
  title: 'Duyệt phiếu chi tạm ứng công tác Đà Nẵng',
  assignee: ME,
  deadline: opened - 4 * DAY_MS,
  priority: 'urgent',
});
gave(
  '5',
  '5',
  { title: 'Ký lại hợp đồng thuê kho', assignee: ME, deadline: opened - 1.1 * DAY_MS, priority: 'high' },
  'doing',
);
gave(
  '6',
  ME,
  { title: 'Gửi danh sách khách dự tiệc cuối năm', assignee: '4', deadline: opened + 2 * HOUR_MS },
  'doing',
  { done: ['Phòng Kế toán', 'Phòng Hành chính', 'Kho'], open: ['Lái xe', 'Khách mời'] },
);
gave('3', '4', {
  title: 'Trả lời ban quản lý về giờ dùng thang máy hàng',
  assignee: ME,
  deadline: opened + DAY_MS,
});
gave('3', ME, {
  title: 'Đặt cọc xe tải và thuê bốc xếp tối thứ Bảy',
  assignee: '4',
  deadline: opened + 3 * DAY_MS,
});
gave('8', '8', {
  title: 'Rà soát bảng chấm công của khối văn phòng và kho',
  deadline: opened + 9 * DAY_MS,
  priority: 'low',
});
gave('8', ME, { title: 'Đổi đồng phục bảo vệ', assignee: ME, deadline: opened - 3 * DAY_MS }, 'done');
gave('7', '7', { title: 'In bảng tên phòng họp', assignee: ME, deadline: opened - 2 * DAY_MS }, 'done');

const note = `note:${NOTE}`;
said(note, 2 * 24 * 60, ME, 'Wi-Fi phòng họp lớn: **AnPhu-T7**, mật khẩu `chaobuoisang`');
said(note, 26 * 60, ME, 'Máy in tầng 6: 192.168.1.77');

said(
  'announce',
  95,
  'demo-hr',
  'Thứ Năm toà nhà cắt điện từ 12:00 đến 13:30. Mọi người lưu tài liệu và tắt máy tính trước 11:50.',
  {
    kind: 'announce',
    state: 'delivered',
    from: 'demo-hr',
    senderName: 'Phòng Hành chính',
    announce: {
      announceId: 'demo-ann-1',
      text: 'Thứ Năm toà nhà cắt điện từ 12:00 đến 13:30. Mọi người lưu tài liệu và tắt máy tính trước 11:50.',
    },
  },
);

said('2', 64, '2', 'Em ơi, bảng lương tháng này bao giờ xong vậy?');
said('2', 61, ME, 'Dạ chiều nay em gửi chị, còn chờ hai người ký');
said('2', 9, '2', 'Ừ, chị cần trước 16 giờ nhé');
said('2', 8, '2', 'Chị gửi em bảng lương tháng 9 rồi nhé');

said('3', 25 * 60, '4', 'Sơ đồ tầng 7 bản mới nhất đây cả nhà', {
  kind: 'file',
  file: file(
    'So-do-mat-bang-tang-7_v3.xlsx',
    422_502,
    'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  ),
});
const album = { kind: 'image' as const, albumId: 'demo-album' };
said('3', 24 * 60, '8', '', { ...album, file: photo('Sanh.jpg', '#efe6d8', '#b98d5f') });
said('3', 24 * 60, '8', '', { ...album, file: photo('Hanh-lang.jpg', '#e4ebee', '#c9d2d6') });
said('3', 24 * 60, '8', '', { ...album, file: photo('Phong-hop.jpg', '#e8e2f0', '#8c7aa5') });
const question = said(
  '3',
  180,
  '2',
  'Tuyệt quá! Vậy ngăn kéo hồ sơ để sát tường phía cửa sổ được không anh?',
);
said('3', 176, ME, 'Được chị ơi. @Trần Quốc Đạt gửi giúp sơ đồ bản mới nhất để bên vận chuyển báo giá nhé.', {
  mentions: ['4'],
  replyTo: { id: question.id, text: question.text, senderName: question.senderName },
});
said('3', 175, '4', '', { kind: 'reaction', reaction: { refId: question.id, emoji: '👍', on: true } });
said('3', 174, ME, '', { kind: 'reaction', reaction: { refId: question.id, emoji: '👍', on: true } });
said('3', 170, '8', '', { kind: 'reaction', reaction: { refId: question.id, emoji: '🎉', on: true } });
said('3', 40, '4', 'Chuyển bàn ghế vào ngày nào?', {
  kind: 'poll',
  poll: {
    pollId: 'demo-poll',
    question: 'Chuyển bàn ghế vào ngày nào?',
    options: ['Tối thứ Bảy', 'Cả ngày Chủ Nhật', 'Tối thứ Hai'],
  },
});
said('3', 36, '2', '', { kind: 'poll-vote', pollVote: { pollId: 'demo-poll', choice: [0] } });
said('3', 33, '8', 'Khảo sát mặt bằng cùng đơn vị vận chuyển', {
  kind: 'event',
  event: {
    eventId: 'demo-event',
    title: 'Khảo sát mặt bằng cùng đơn vị vận chuyển',
    at: opened + DAY_MS,
    place: 'Sảnh thang máy B',
  },
});
said('3', 21, '4', 'Chốt danh sách thiết bị cần chuyển', {
  kind: 'task',
  task: {
    taskId: 'demo-task',
    title: 'Chốt danh sách thiết bị cần chuyển',
    assignee: ME,
    assigneeName: 'Tôi',
    deadline: opened + 2 * DAY_MS,
    priority: 'high',
    checklist: [
      { id: 'a', text: 'Máy chiếu phòng họp lớn', done: true },
      { id: 'b', text: '2 máy in tầng 6', done: true },
      { id: 'c', text: 'Tủ hồ sơ kế toán (có khoá)', done: false },
    ],
  },
});
said('3', 17, '2', 'Mọi người nhớ dán tên lên thùng hồ sơ trước thứ Sáu nhé');

said('4', 52, '4', 'Chiều nay em mượn máy chiếu phòng họp lớn được không?');
said('4', 49, ME, 'Ok anh, chiều em qua lấy máy chiếu');

said('5', 31, '5', 'Hợp đồng thuê kho – bản ký ngày 15', {
  kind: 'file',
  file: file('Hợp đồng thuê kho – bản ký ngày 15.docx', 1_258_291, 'application/msword', {
    fstate: 'offered',
    received: 0,
  }),
});
said('5', 27, '5', 'Anh xem giúp em điều 7 nhé');

said('6', 58, '7', 'Bún bò hay cơm tấm đây cả nhà?');
said('6', 55, ME, 'Cho mình một bún bò ạ');
said('6', 44, '8', 'Cơm tấm! 🍚');

said('7', 27 * 60, '7', '', {
  kind: 'voice',
  file: file('voice-demo.webm', 84_000, 'audio/webm', { duration: 42 }),
});
said('7', 26 * 60, ME, 'Em nghe rồi, để em báo bảo vệ');

said('8', 3 * 24 * 60, '8', 'Cảm ơn anh đã hỗ trợ buổi đào tạo hôm qua!');

const plans: [days: number, hour: number, title: string, place?: string][] = [
  [-6, 9, 'Giao ban tuần', 'Phòng họp lớn'],
  [0, 8, 'Giao ban đầu ngày', 'Phòng họp nhỏ'],
  [0, 15, 'Ký hợp đồng thuê kho'],
  [1, 9, 'Giao ban tuần', 'Phòng họp lớn'],
  [3, 14, 'Khám sức khoẻ định kỳ', 'Tầng 2'],
  [8, 9, 'Giao ban tuần', 'Phòng họp lớn'],
];
for (const [i, [days, hour, title, place]] of plans.entries())
  said(SELF_CHAT_ID, 24 * 60, ME, title, {
    kind: 'event',
    event: {
      eventId: `demo-plan-${i}`,
      title,
      place,
      at: new Date(opened).setHours(24 * days + hour, 0, 0, 0),
    },
  });

/** Every message of the demo, in the order of its conversations. */
export const SAMPLE_LOG = log;

export const REPLIES = [
  'Ok nha!',
  'Để mình xem rồi báo lại nhé',
  'Họp xong mình gửi liền',
  'Mai mình báo cáo nha',
  'Haha, chuẩn luôn 😄',
  'Đã nhận, cảm ơn bạn!',
];
