import { keptAt } from '../../../../shared/maps.ts';
import { find, findAll, int, kid, kids, type XmlElement } from '../../../../shared/office/xml-tree.ts';
import { withoutNames } from '../../formula/names.ts';
import type { Range, Sheet } from '../../types.ts';
import type { OpenBook } from '../book.ts';
import { resolveColor } from '../colors.ts';
import { LIM } from '../limits.ts';
import { sqrefRanges } from '../references.ts';
import { parseCfRule, type Rule, readThresholds } from './rule.ts';

/** The tables of the sheet must be known, since thresholds may name their columns. */
export function readConditionalFormats(worksheet: XmlElement, sheet: Sheet, book: OpenBook): Rule[] {
  const rules: Rule[] = [];
  const lists = new Map<string, Range[]>();
  const extended = extendedRules(worksheet);
  for (const block of kids(worksheet, 'conditionalFormatting')) {
    // Blocks over the same cells share their list, and with it what is found out about these cells.
    const sqref = block.a.get('sqref') ?? '';
    const ranges = keptAt(lists, sqref, () => sqrefRanges(sqref));
    if (!ranges.length) continue;
    for (const node of kids(block, 'cfRule').slice(0, LIM.cfRules - rules.length)) {
      const rule = parseCfRule(node, ranges, book);
      const bar = rule.bar && find(extended.get(find(node, 'id')?.t ?? ''), 'dataBar');
      if (bar) extendBar(rule, bar, book);
      for (const threshold of rule.cfvo)
        threshold.val = withoutNames(threshold.val, sheet, book.definedNames);
      rules.push(rule);
    }
  }
  return rules.sort((a, b) => a.priority - b.priority);
}

function extendBar(rule: Rule, bar: XmlElement, { env }: OpenBook) {
  const axis = bar.a.get('axisPosition');
  const color = resolveColor(kid(bar, 'negativeFillColor'), env) ?? '#FF0000';
  Object.assign(rule.bar!, {
    minLen: int(bar.a.get('minLength'), 10),
    maxLen: int(bar.a.get('maxLength'), 90),
    negative: axis === 'none' ? null : { color, isMiddle: axis === 'middle' },
  });
  const thresholds = readThresholds(bar);
  if (thresholds.length === rule.cfvo.length) rule.cfvo = thresholds;
}

/** Newer programs write a rule twice, the second time with more about it. */
const extendedRules = (worksheet: XmlElement) =>
  new Map([...findAll(kid(worksheet, 'extLst'), 'cfRule')].map(rule => [rule.a.get('id') ?? '', rule]));
