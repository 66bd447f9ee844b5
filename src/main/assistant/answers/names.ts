/** Whom a question names, though many given names are everyday words, too. */
import { fold, marksOf } from '../../../shared/fold.ts';

/** A colleague or a group. */
export interface Entity {
  id: string;
  name: string;
}

export const wordsOf = (text: string): string[] => text.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];

/** How two spellings are compared: without marks, or with them wherever they stand. "Hoà" is "hòa", but "tín" isn't "tin". */
type Spelling = (word: string) => string;
const plain: Spelling = fold;
const marked: Spelling = word => fold(word) + marksOf(word);
const isPlain = (text: string) => fold(text) === text.toLowerCase();

/**
 * Everyday words that hold somebody's given name: "doanh thu quý 1" asks neither for Thu nor for Quý. 1 stands for any
 * number, and "anh" is what half of all colleagues are called to their face.
 */
const EVERYDAY = `
  anh, hôm nay, sáng mai, trưa mai, chiều mai, tối mai, ngày mai, mai họp, mai nghỉ, tuần này, tuần trước, tuần sau,
  tuần qua, đầu tuần, cuối tuần, hàng tuần, tháng này, tháng trước, tháng sau, tháng 1, đầu tháng, cuối tháng,
  hàng tháng, quý này, quý trước, quý sau, quý 1, năm nay, năm ngoái, năm sau, năm 1, 1 năm, mấy năm, hàng năm, thứ 1,
  thứ hai, thứ ba, thứ tư, thứ năm, thứ sáu, thứ bảy, bao nhiêu, bao giờ, bao lâu,
  báo cáo, báo giá, bảo hành, bảo hiểm, bảo trì, bảo vệ, đảm bảo, thông báo, thông tin, tin nhắn, tin tức, chi nhánh,
  chi phí, chi tiền, chi tiết, chi tiêu, thu chi, địa chỉ, công an, công đoàn, công nợ, công tác, công thức, công trình,
  công ty, công văn, công việc, chấm công, nhân công, thành công, thi công, doanh thu, thu hồi, thu mua, thu nhập,
  thu tiền, phiếu thu, thủ tục, thư ký, tài chính, tài khoản, tài liệu, tài sản, tài xế, hiện tại, hoa hồng, hóa đơn,
  điều hòa, hàng hóa, đơn hàng, khách hàng, ngân hàng, giao hàng, đặt hàng, kho hàng, mua hàng, bán hàng, ngân sách,
  hoàn thành, thành phẩm, thành phố, thành viên, thanh lý, thanh toán, an toàn, toàn bộ, bình quân, bình thường,
  trung bình, trung tâm, quan tâm, quan trọng, liên quan, hải quan, quản lý, quản trị, quảng cáo, chứng minh,
  thuyết minh, chương trình, phương án, phương tiện, đối phương, địa phương, dự thảo, thảo luận, hội thảo, hợp đồng,
  hội đồng, hợp tác, đồng ý, áp dụng, dung lượng, nội dung, sử dụng, tuyển dụng, kết quả, linh kiện, nhân sự, nhân viên,
  phòng 1, phòng ban, phòng họp, phòng kế, phòng kinh, phòng kỹ, phòng nhân, trưởng phòng, văn phòng, văn bản, quyền lợi,
  lợi nhuận, tập trung, tiến độ, tiến hành, tiếng việt, việt nam, trang 1, trang web, làm gì, làm việc, cần làm,
  bình dương, tân bình, hải phòng, hải dương, chí minh, thủ đức, long an, quảng nam, biên hòa, thanh hóa,
  will, may, hari ini
`
  .split(',')
  .map(words => words.trim().split(' '));
const everyday = new Map(
  [plain, marked].map(spell => [spell, new Set(EVERYDAY.map(words => words.map(spell).join(' ')))]),
);

/** Words with capitals that follow each other are one name: "Sao Mai" is a company, and nobody called Mai. */
const LONG_NAME = /\p{Lu}[\p{L}\p{M}]*(?: \p{Lu}[\p{L}\p{M}]*)+/gu;
/** What may stand before somebody's name, also where it begins a question. */
const BEFORE_NAME =
  /^(?:(?:anh|chị|em|cô|chú|bác|ông|bà|sếp|bạn|thầy|của|cho|với|hỏi|nhờ|gặp|mời|mr|mrs|ms|did|has|is|ask|from) )+/i;

/** A question's words with a space around each, those that may be somebody's name, and names of several words. */
function spellOut(question: string, spell: Spelling) {
  const words = wordsOf(question).map(spell);
  const known = everyday.get(spell)!;
  const isEveryday = (i: number) => known.has(`${words[i]} ${words[i + 1]}`.replace(/\d+/, '1'));
  const names = words.filter((word, i) => !known.has(word) && !isEveryday(i) && !isEveryday(i - 1));
  // Who writes everything in capitals tells none.
  const long = /\p{Ll}/u.test(question) ? (question.normalize().match(LONG_NAME) ?? []) : [];
  const longNames = long.map(name => wordsOf(name.replace(BEFORE_NAME, '')).map(spell));
  return { spell, all: ` ${words.join(' ')} `, names, longNames: longNames.filter(name => name.length > 1) };
}

/** Whom the question names: by the whole name, or by a given name that is nobody else's. It stands last. */
export function matchEntities(question: string, entities: Entity[]): Entity[] {
  // Many write without marks; whoever writes them tells "tin" from "Tín".
  const withoutMarks = spellOut(question, plain);
  const asWritten = isPlain(question) ? withoutMarks : spellOut(question, marked);

  const office = entities
    .map(entity => ({ entity, name: wordsOf(entity.name) }))
    .filter(({ name }) => name.join(' ').length >= 2);
  return office
    .filter(({ name }) => {
      const { spell, all, names, longNames } = isPlain(name.join(' ')) ? withoutMarks : asWritten;
      const own = name.map(spell);
      if (own.length > 1 && all.includes(` ${own.join(' ')} `)) return true;
      const given = own.at(-1)!;
      const inOthers = longNames.filter(
        long => long.includes(given) && !long.every(word => own.includes(word)),
      );
      if (names.filter(word => word === given).length <= inOthers.length) return false;
      const isAlone = office.filter(other => spell(other.name.at(-1)!) === given).length === 1;
      return own.length === 1 || (isAlone && name.at(-1)!.length >= 3);
    })
    .map(({ entity }) => entity);
}
