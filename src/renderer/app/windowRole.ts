export type WindowRole = 'main' | 'vrBuilder' | 'library' | 'pageDocument' | 'slideDocument';

const MODE_ROLES: Readonly<Record<string, WindowRole>> = {
  '': 'main',
  'vr-builder': 'vrBuilder',
  library: 'library',
  'page-document': 'pageDocument',
  'slide-document': 'slideDocument',
};

/** Returns the type of this window from its address, or null for an unknown one. */
export function windowRoleOf(query: URLSearchParams): WindowRole | null {
  const mode = query.get('mode') ?? '';
  return Object.hasOwn(MODE_ROLES, mode) ? (MODE_ROLES[mode] ?? null) : null;
}
