/**
 * Returns the name or address to search for. Mail programs copy addresses as "Kim <kim@studio.com>," or with "mailto:".
 * The server would accept these as addresses, but the invitation would never arrive.
 */
export function searchedPerson(text: string): string {
  const typed = text.trim();
  const [, address = typed] = /^[^<>]*<([^<>\s]+@[^<>\s]+)>[,;\s]*$/.exec(typed) ?? [];
  return address.includes('@') ? address.replace(/^mailto:|[,;]+$/gi, '') : address;
}
