/** Whom a question names, though many given names are everyday words, too. */
import { fold, marksOf, TITLES } from '../../../shared/fold.ts';
import { subjectOf } from '../../content/search/question.ts';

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

/** Behind these stands a name, or anything else: "của Mai", "from Mai". */
const LEADING = `của cho với hỏi nhờ gặp mời từ và cùng nhóm rồi nãy did has is ask from with and while when dari kata
  dan de do da com e`;
/** What a name goes on with. Behind "minh" in "minh long" or "minh bạch" stands something else. */
const DOING = `nói nhắn gửi báo bảo hỏi kêu dặn viết hẹn giao nhờ cần muốn làm có còn đã đang vừa mới sẽ chưa họp nghỉ đi
  về ở là và với say said send sent tell told write wrote ask asked want and bilang kirim tanya minta dan disse mandou
  enviou falou pediu e`;
/** What begins like somebody's name in such places, too: "chú bảo vệ", "của công ty", "mai có họp không". */
const EVERYDAY = `bảo vệ, tài xế, tài chính, công an, công ty, công đoàn, công tác, chi nhánh, thành phố, thành viên,
  ngân hàng, hội đồng, trung tâm, hải quan, quản lý, nhân viên, nhân sự, trưởng phòng, văn phòng, thư ký, thu ngân,
  thu tiền, quý 1, thanh toán, thanh lý, hoàn thành, đăng ký, mai có, mai làm, mai họp, mai nghỉ, mai đi`;
const listed = new Map(
  [plain, marked].map(spell => {
    const each = (words: string) => new Set(words.split(/\s+/).map(spell));
    const everyday = new Set(EVERYDAY.split(',').map(pair => wordsOf(pair).map(spell).join(' ')));
    return [spell, { called: each(TITLES), leading: each(LEADING), doing: each(DOING), everyday }];
  }),
);

/** Words with capitals that follow each other are one name: "Sao Mai" is a company, and nobody called Mai. */
const NAME = /(?<!\p{L})\p{Lu}[\p{L}\p{M}]*(?: (?:& )?\p{Lu}[\p{L}\p{M}]*)*/gu;
/** Who writes everything in capitals tells none. */
const namesIn = (question: string): RegExpMatchArray[] =>
  /\p{Ll}/u.test(question) ? [...question.normalize().matchAll(NAME)] : [];

/** A question's words with a space around each, those that may be somebody's name, and names of several words. */
function spellOut(question: string, spell: Spelling) {
  const { called, leading, doing, everyday } = listed.get(spell)!;
  const written = question.normalize('NFC').match(/[\p{L}\p{M}\p{N}]+|[^\s\p{L}\p{M}\p{N}]/gu) ?? [];
  const words = written.map(spell);
  const isWord = (i: number) => /^[\p{L}\p{N}]/u.test(words[i] ?? '');
  const capitals = namesIn(question);

  const isEveryday = (i: number) => everyday.has(`${words[i]} ${words[i + 1]}`.replace(/\d+/, '1'));
  /** Given names are parts of companies and of everyday words. A person's stands alone, which two signs tell. */
  function isAlone(i: number): boolean {
    const isFirst = !isWord(i - 1);
    const signs = [
      capitals.length && !isFirst && /^\p{Lu}/u.test(written[i]!),
      isFirst || leading.has(words[i - 1]!),
      !isWord(i + 1) || doing.has(words[i + 1]!),
    ];
    return called.has(words[i - 1]!) || signs.filter(Boolean).length > 1;
  }
  const longNames = capitals.map(([name]) => {
    const own = wordsOf(name).map(spell);
    return own.slice(own.findIndex(word => !called.has(word) && !leading.has(word)));
  });
  return {
    spell,
    all: ` ${words.filter((_, i) => isWord(i)).join(' ')} `,
    names: words.flatMap((word, i) =>
      isWord(i) && !isEveryday(i) ? { word, before: words[i - 1], isAlone: isAlone(i) } : [],
    ),
    longNames: longNames.filter(name => name.length > 1),
  };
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
      // Some are called by two names: "hải yến".
      const said = names.filter(
        ({ word, before, isAlone }) => word === given && (isAlone || own.includes(before!)),
      );
      if (said.length <= inOthers.length) return false;
      const isOnly = office.filter(other => spell(other.name.at(-1)!) === given).length === 1;
      return own.length === 1 || (isOnly && name.at(-1)!.length >= 3);
    })
    .map(({ entity }) => entity);
}

/**
 * Finds the names of customers, places and goods that a question holds as they are typed: whatever else it says, and in
 * which language, they tell what it is about. `known`: colleagues and groups, who are found in another way. Null when
 * there are none.
 */
export function matchNames(question: string, known: string[] = []): ((text: string) => boolean) | null {
  const ownWords = new Set(known.flatMap(wordsOf));
  const asked = subjectOf(question);
  const names = namesIn(asked).flatMap(({ 0: name, index }) => {
    const isWord = !name.includes(' ');
    const beginsSentence = /(?:^|[.?!\n])\s*$/.test(asked.slice(0, index));
    const isNone =
      name.length < 2 || (isWord && beginsSentence) || wordsOf(name).every(word => ownWords.has(word));
    // "Minh Long" is "minh long" as well, but "Mai" isn't "mai".
    const flags = isWord ? 'u' : 'iu';
    return isNone ? [] : new RegExp(`(?<![\\p{L}\\p{N}])${name}(?![\\p{L}\\p{M}\\p{N}])`, flags);
  });
  return names.length ? text => names.some(name => name.test(text.normalize())) : null;
}
