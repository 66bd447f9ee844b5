import './fields.css';

/** Marks the field that still has to be filled in; as the answer of a dialog's button it keeps the dialog open. */
export function missing(field: HTMLElement): false {
  const mark = (value: 'true' | null) => {
    field.ariaInvalid = value;
  };
  mark('true');
  field.addEventListener('input', () => mark(null), { once: true });
  field.focus();
  return false;
}
