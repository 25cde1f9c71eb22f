const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Text as it may stand in HTML, also within an attribute. */
export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (each) => ENTITIES[each]!);

/** A `data:` URL that holds the whole page, so that nothing has to serve it. */
export const pageAddress = (html: string) =>
  `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
