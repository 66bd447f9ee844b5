/** Templates lie here, below "Talvero" in the user's documents. The first use decides for one of the names. */
export const TEMPLATES_FOLDER = { vi: 'Mẫu văn bản', en: 'Document templates' };

const NAMES = Object.values(TEMPLATES_FOLDER);

/** Whether a document is a template itself, which others are made from. */
export function isTemplate({ dir, ext }: { dir: string; ext: string }): boolean {
  const [parent, folder] = dir.normalize().split(/[\\/]/).slice(-2);
  return parent === 'Talvero' && NAMES.includes(folder!) && (ext === 'docx' || ext === 'xlsx');
}
