/** Letters without their marks, so that "thao" finds "Thảo", also while the word is still being typed. */
export const fold = (text: string): string =>
  text
    .toLowerCase()
    .normalize('NFD')
    .replace(/[\u0300-\u036f]+/g, '')
    .replaceAll('đ', 'd');
