/** Downloads once more what the page has made itself, and only the page can give. */
export function run(url: string, filename: string): void {
  const link = document.createElement('a');
  link.href = url;
  link.download = filename;
  link.click();
}
