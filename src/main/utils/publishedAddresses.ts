import type { Desktop } from '../../desktop/contract.ts';

/** Pages cannot load files by their path. A file keeps its address for as long as the program runs. */
export function publishedAddresses(schemes: Pick<Desktop['schemes'], 'publishFile'>): (file: string) => string {
  const addresses = new Map<string, string>();
  return (file) => {
    const address = addresses.get(file) ?? schemes.publishFile(file);
    addresses.set(file, address);
    return address;
  };
}
