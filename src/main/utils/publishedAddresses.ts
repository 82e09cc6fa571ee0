import type { Desktop } from '../../desktop/contract.ts';

/**
 * Returns a function that maps a file to an address that pages can load, because pages can't load files by path. The
 * address stays valid while the program runs.
 */
export function publishedAddresses(schemes: Pick<Desktop['schemes'], 'publishFile'>): (file: string) => string {
  const addresses = new Map<string, string>();
  return (file) => {
    const address = addresses.get(file) ?? schemes.publishFile(file);
    addresses.set(file, address);
    return address;
  };
}
