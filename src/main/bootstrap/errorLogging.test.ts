import { EventEmitter } from 'node:events';
import { expect, it, vi } from 'vitest';
import { createErrorLogging } from './errorLogging.ts';

it('records uncaught errors as soon as the database is open', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const errorLog = { persist: vi.fn(), connect: vi.fn() };
  const processEvents = new EventEmitter();
  const logging = createErrorLogging({ errorLog: errorLog as never, processEvents: processEvents as never });
  logging.registerProcessErrorHandlers();
  processEvents.emit('uncaughtException', new Error('too early'));
  logging.markReady();
  processEvents.emit('uncaughtException', new Error('late'));
  processEvents.emit('unhandledRejection', 'a text');
  expect(errorLog.persist.mock.calls).toMatchObject([
    [{ source: 'main', level: 'error', message: 'late', context: { type: 'uncaughtException' } }],
    [{ message: 'a text', stack: undefined, context: { type: 'unhandledRejection' } }],
  ]);
  vi.restoreAllMocks();
});
