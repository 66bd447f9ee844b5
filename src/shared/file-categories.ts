/** The kinds of office documents, in the order in which they are listed everywhere. */
const EXTENSIONS = {
  doc: ['doc', 'docx', 'odt', 'rtf'],
  sheet: ['xls', 'xlsx', 'ods', 'csv'],
  slide: ['ppt', 'pptx', 'odp'],
  pdf: ['pdf'],
  text: ['txt', 'md', 'json'],
};
export type FileCategory = keyof typeof EXTENSIONS;
export const FILE_CATEGORIES = Object.keys(EXTENSIONS) as FileCategory[];
/** Every extension of an office document; the document library takes no others. */
export const EXT_CAT: ReadonlyMap<string, FileCategory> = new Map(
  FILE_CATEGORIES.flatMap(category => EXTENSIONS[category].map(extension => [extension, category])),
);

/** By the extension of the name; nothing for what is no office document. */
export function categoryOf(name: string): FileCategory | undefined {
  const extension = /\.([^./\\]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';
  return EXT_CAT.get(extension);
}

const PLAIN = ['txt', 'md', 'csv', 'json'] as const;
/** Office documents whose text can be read, to search in it and for the AI: all but two old formats. */
export const READABLE = [...PLAIN, 'docx', 'doc', 'odt', 'xlsx', 'xls', 'ods', 'pptx', 'odp', 'pdf'] as const;
export const isReadable = (extension: string): boolean => (READABLE as readonly string[]).includes(extension);
