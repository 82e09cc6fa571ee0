/**
 * Returns the path of a tour or report without the text that follows the link in a message. Many messengers treat Korean
 * particles right after a link as a part of it. Names of tours have only ASCII characters.
 */
export function linkPath(pathname: string): string {
  return pathname.replace(/^(\/(?:report\/)?[\w-]+\/?)%[^/]*$/, '$1');
}
