export type WindowRole = 'main' | 'vrBuilder' | 'library' | 'pageDocument' | 'slideDocument';

const MODE_ROLES: Readonly<Record<string, WindowRole>> = {
  '': 'main',
  'vr-builder': 'vrBuilder',
  library: 'library',
  'page-document': 'pageDocument',
  'slide-document': 'slideDocument',
};

/** Which window this page is, told by its own address. Null for an address that no window has. */
export function windowRoleOf(query: URLSearchParams): WindowRole | null {
  const mode = query.get('mode') ?? '';
  return Object.hasOwn(MODE_ROLES, mode) ? (MODE_ROLES[mode] ?? null) : null;
}
