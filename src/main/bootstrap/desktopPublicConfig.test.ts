/*
 * Runs the loader of the packaged public settings against real files in a temporary folder, so
 * that reading, validation and the merge with the environment are tested together. The load helper
 * writes its argument as the settings file and returns the loader's result together with the env
 * object, which the loader changes in place. Refusals are recognised by error code or message. The
 * last test leaves the folder empty, where only the required option makes the loader throw.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { assertTeamAssetProtocolV2DesktopConfig, loadDesktopPublicConfig } from './desktopPublicConfig.ts';

/**
 * The validator decodes only the middle one of the three parts, so "h" and "s" are enough for the
 * other two.
 */
const token = (role: string) => `h.${Buffer.from(JSON.stringify({ role })).toString('base64url')}.s`;
const auth = { SUPABASE_URL: 'https://back.example/', SUPABASE_ANON_KEY: token('anon') };

let resourcesPath: string;
const logger = { info: vi.fn() };

beforeEach(() => {
  resourcesPath = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-config-'));
});
afterEach(() => fs.rmSync(resourcesPath, { recursive: true, force: true }));

function load(content: unknown, env: Record<string, string> = {}) {
  fs.writeFileSync(path.join(resourcesPath, 'desktop-public-config.json'), JSON.stringify(content));
  return { ...loadDesktopPublicConfig({ env, logger, resourcesPath, required: true }), env };
}

it('writes the settings into the environment, whose existing values take precedence', () => {
  const { env, appliedKeys } = load(
    {
      ...auth,
      PAID_AI_SERVER_BASE_URL: 'https://file.example',
      R2_ACCOUNT_ID: 'ABCDEF0123456789ABCDEF0123456789',
      TEAM_PLAN_ENABLED: '1',
      PROJECT_WRITE_LEASE_ENABLED: '1',
    },
    { PUBLIC_API_BASE_URL: 'http://127.0.0.1:4000/api/?x=1', TEAM_PLAN_ENABLED: '0', PROJECT_WRITE_LEASE_ENABLED: '' },
  );
  // The API address comes from the alias PUBLIC_API_BASE_URL, which beats the file and loses its
  // query and final slash. The empty PROJECT_WRITE_LEASE_ENABLED counts as absent, so the "1" from
  // the file applies.
  expect(env).toMatchObject({
    SUPABASE_URL: 'https://back.example',
    PAID_AI_SERVER_BASE_URL: 'http://127.0.0.1:4000/api',
    R2_ACCOUNT_ID: 'abcdef0123456789abcdef0123456789',
    TEAM_PLAN_ENABLED: '0',
    PROJECT_WRITE_LEASE_ENABLED: '1',
  });
  // A key is listed even if the environment supplied its value, because the normalized value is
  // written back.
  expect(appliedKeys).toContain('TEAM_PLAN_ENABLED');
  // The log may name keys but not show values. Both addresses in the file contain "example", so a
  // leaked one would be found.
  expect(JSON.stringify(logger.info.mock.calls)).not.toContain('example');
});

describe('stops the start on an invalid configuration', () => {
  it.each([
    [{ ...auth, R2_SECRET_ACCESS_KEY: 'x' }, 'forbidden_key'],
    [{ ...auth, COLOUR: 'x' }, 'unknown_key'],
    [{ SUPABASE_URL: 'https://back.example' }, 'missing_auth'],
    [{ ...auth, SUPABASE_ANON_KEY: token('service_role') }, 'invalid_anon_key'],
    [{ ...auth, SUPABASE_ANON_KEY: 'sb_secret_0123456789' }, 'invalid_anon_key'],
    [{ ...auth, SUPABASE_URL: 'ftp://back.example' }, 'invalid_url'],
    [{ ...auth, SUPABASE_URL: 'https://me:pw@back.example' }, 'invalid_url'],
    [{ ...auth, PROJECT_WRITE_LEASE_ENABLED: 1 }, 'invalid_boolean_flag'],
    [{ ...auth, R2_ACCOUNT_ID: 'a'.repeat(31) }, 'invalid_r2_account'],
    [{ ...auth, R2_BUCKET: '-a' }, 'invalid_bucket'],
    [[auth], 'invalid_shape'],
  ])('%j: %s', (content, reason) => {
    expect(() => load(content)).toThrow(expect.objectContaining({ code: `desktop_public_config_${reason}` }));
  });

  it('also rejects invalid values from the environment', () => {
    expect(() => load(auth, { TEAM_PLAN_ENABLED: 'true' })).toThrow('TEAM_PLAN_ENABLED must be exactly 0 or 1');
    // A key that is present but empty is an error, while an absent key means OFF.
    expect(() => assertTeamAssetProtocolV2DesktopConfig({ TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED: '' })).toThrow(
      expect.objectContaining({ code: 'team_asset_protocol_v2_configuration_invalid' }),
    );
    expect(assertTeamAssetProtocolV2DesktopConfig({}).state).toBe('OFF');
  });
});

it('accepts a missing file in development only', () => {
  expect(loadDesktopPublicConfig({ env: {}, resourcesPath })).toMatchObject({ loaded: false, appliedKeys: [] });
  expect(() => loadDesktopPublicConfig({ env: {}, resourcesPath, required: true })).toThrow(
    'Packaged desktop public config is missing',
  );
});
