import { expect, it } from 'vitest';
import { normalizeCatalogInput, normalizeCatalogReceipt } from './projectCatalog.ts';

const request = { expectedUserId: 'u', projectId: 'proj_a', name: 'House' };
const codeOf = (read: () => unknown) => {
  try {
    return read();
  } catch (error) {
    return (error as { code: string }).code;
  }
};

it.each([
  [{ projectId: ' proj_a ', name: ' House ' }, request],
  [{ expectedUserId: ' ' }, 'project_catalog_expected_user_required'],
  [{ projectId: 'proj_' }, 'project_catalog_project_id_invalid'],
  [{ projectId: `proj_${'a'.repeat(156)}` }, 'project_catalog_project_id_invalid'],
  [{ projectId: 'proj_a.b' }, 'project_catalog_project_id_invalid'],
  [{ name: 'a'.repeat(121) }, 'project_catalog_name_invalid'],
  [{ name: 'a\nb' }, 'project_catalog_name_invalid'],
  [{ boardId: 'b' }, 'project_catalog_payload_forbidden'],
])('normalizes a request with %j to %j', (change, expected) => {
  expect(codeOf(() => normalizeCatalogInput({ ...request, ...change }))).toEqual(expected);
});

const receipt = {
  project_id: 'proj_a',
  project_name: 'House',
  is_default: false,
  owner_user_id: 'u',
  workspace_id: 'personal_u',
  folder_id: 'proj_a',
  created_at: '2026-01-01T00:00:00Z',
  updated_at: '2026-01-01T00:00:00Z',
  already_existed: true,
};

it('accepts a receipt only if it matches the request', () => {
  expect(normalizeCatalogReceipt([receipt], request)).toMatchObject({ name: 'House', alreadyExisted: true });
  const refused: unknown[] = [
    [],
    [receipt, receipt],
    { ...receipt, owner_user_id: 'v' },
    { ...receipt, workspace_id: 'personal_v' },
    { ...receipt, is_default: true },
    { ...receipt, created_at: 'soon' },
  ];
  for (const answer of refused) {
    expect(codeOf(() => normalizeCatalogReceipt(answer, request))).toBe('project_catalog_receipt_invalid');
  }
  expect(codeOf(() => normalizeCatalogReceipt({ ...receipt, secret: 1 }, request))).toBe(
    'project_catalog_receipt_forbidden',
  );
  const home = { ...request, name: '__default__' };
  expect(codeOf(() => normalizeCatalogReceipt({ ...receipt, is_default: true }, home))).toBe(
    'project_catalog_receipt_invalid',
  );
});
