/**
 * The team whose tours the user wants to see in the builder window. The main window stores it, because the builder may be
 * open already, and both windows share this storage.
 */
const KEY = 'vr-builder-team';
/** Requests the user's own tours instead of those of a team. */
export const OWN_TOURS = 'own';

export function requestTeam(organizationId: string): void {
  localStorage.setItem(KEY, organizationId);
}

/** Passes on the stored request, and all later ones. */
export function followRequestedTeam(show: (organizationId: string) => void): () => void {
  const take = () => {
    const organizationId = localStorage.getItem(KEY);
    // Otherwise, the next request for the same team would change nothing, and no event would be sent.
    localStorage.removeItem(KEY);
    if (organizationId) show(organizationId);
  };
  const onStorage = ({ key, newValue }: StorageEvent) => key === KEY && newValue && take();
  take();
  addEventListener('storage', onStorage);
  return () => removeEventListener('storage', onStorage);
}
