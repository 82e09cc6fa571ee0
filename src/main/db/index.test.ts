import { expect, it } from 'vitest';
import { bindAppPaths } from '../utils/appPaths.ts';
import { getDb, resolveDbPath } from './index.ts';

it('reads the database path from the environment and falls back to the user-data folder', () => {
  bindAppPaths({ userDataFolder: '/data', packaged: false, platform: 'linux' });
  expect(resolveDbPath({ DB_FILE_PATH: ' /elsewhere/x.db ' })).toBe('/elsewhere/x.db');
  expect(resolveDbPath({ DB_FILE_PATH: '  ' })).toBe('/data/tarvexboard/tarvex.db');
  expect(() => resolveDbPath({ DB_FILE_PATH: 'postgres://host/db' })).toThrow('PostgreSQL 미지원 (향후 구현 예정)');
  expect(getDb).toThrow('DB not initialized');
});
