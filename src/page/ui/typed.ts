/**
 * What was typed into a field. Some Vietnamese keyboards write a letter and its marks one after the other; names are
 * only found and mentioned when everybody's texts hold them as one sign.
 */
export const typed = (field: { value: string }): string => field.value.normalize();
