import type { Updater } from '../../desktop/contract.ts';
import { messageOf } from '../../shared/errors/codedError.ts';
import type { UpdateLog } from './desktopUpdateLogFile.ts';

/**
 * Wraps an updater and logs what it does, because problems on a user's computer cannot be observed in any other way.
 */
export function createLoggedUpdater(updater: Updater, log: UpdateLog): Updater {
  async function logged<Result>(step: string, work: Promise<Result>, outcome: (result: Result) => string) {
    log.info(step);
    try {
      const result = await work;
      log.info(outcome(result));
      return result;
    } catch (error) {
      const reasons = [error, (error as Error).cause].map(messageOf).filter(Boolean);
      log.error(`${step} failed:`, reasons.join(', '));
      throw error;
    }
  }

  return {
    ...updater,
    check: (signal) =>
      logged(`Reading the feed ${updater.feed}`, updater.check(signal), (release) =>
        release ? `Found version ${release.version}, ${release.size} bytes` : 'There is no newer version',
      ),
    download: (progress, signal) =>
      logged('Fetching the package', updater.download(progress, signal), () => 'The package is verified and unpacked'),
    installAfterExit(options) {
      updater.installAfterExit(options);
      log.info('The new version is installed when this process has ended');
    },
  };
}
