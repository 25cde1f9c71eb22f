/** For pages that the application writes itself. */

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

export const escapeHtml = (text: string) => text.replace(/[&<>"']/g, (each) => ENTITIES[each]!);

/** An address that holds the whole page, so that nothing has to serve it. */
export const pageAddress = (html: string) =>
  `data:text/html;charset=utf-8,${encodeURIComponent(html)}`;
