import './fields.css';

/** Shows the field that still has to be filled in; as the answer of a dialog's button it keeps the dialog open. */
export function missing(field: HTMLElement): false {
  field.focus();
  return false;
}
