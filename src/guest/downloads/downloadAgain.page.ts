/** Downloads a file again from within its page, which alone can read its blobs. */
export function run(url: string, filename: string): void {
  const link = document.createElement('a');
  link.href = url;
  link.download = filename;
  link.click();
}
