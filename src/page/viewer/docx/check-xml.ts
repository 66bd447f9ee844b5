/** Throws unless the browser takes the text for well-formed. */
export function checkXml(xml: string) {
  const parsed = new DOMParser().parseFromString(xml, 'application/xml');
  if (parsed.getElementsByTagName('parsererror').length) throw new Error('document.xml parse error');
}
