/** Entry point of live collaboration. Its modules are loaded when a window opens the first shared board. */
import path from 'node:path';
import type { Page, Power } from '../../../../desktop/contract.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import type { ProjectExtensions } from '../projectExtensions.ts';
import type {
  BoardCollaborationConnectionService,
  ConnectionServiceOptions,
} from './boardCollaborationConnectionService.ts';

interface LiveBoardsOptions
  extends Pick<ConnectionServiceOptions, 'onDesktopUpdateRequired' | 'registerDurableCollaborationAuthority'> {
  appVersion: string | null;
  power: Power;
}

export function createLiveBoards({ power, ...options }: LiveBoardsOptions) {
  let service: BoardCollaborationConnectionService | null = null;
  let opening: Promise<BoardCollaborationConnectionService> | null = null;

  function open(): Promise<BoardCollaborationConnectionService> {
    opening ??= create();
    return opening;
  }

  async function create(): Promise<BoardCollaborationConnectionService> {
    const [connections, diagnostics, telemetry, trace] = await Promise.all([
      import('./boardCollaborationConnectionService.ts'),
      import('./diagnostics/reconnectDiagnostics.ts'),
      import('./diagnostics/recoveryTelemetry.ts'),
      import('./diagnostics/transportTrace.ts'),
    ]);
    const filePath = path.join(path.dirname(PATHS.LOG_DIR()), 'collaboration-transport.jsonl');
    const transportTrace = trace.createBoardCollaborationTransportTrace({ filePath, power });
    service = connections.createBoardCollaborationConnectionService({
      ...options,
      diagnostics: diagnostics.createBoardCollaborationConnectionDiagnostics({ transportTrace }),
      telemetry: telemetry.createDefaultBoardCollaborationRecoveryTelemetry({ appVersion: options.appVersion, power }),
    });
    return service;
  }

  const pageChannels: ProjectExtensions['pageChannels'] = {
    'board-collaboration:connect': async (input: LooseRecord, sender: Page) => (await open()).connect(input, sender),
    'board-collaboration:disconnect': async (input, sender) => (await open()).disconnect(input, sender),
    'board-collaboration:apply-update': async (input, sender) => (await open()).applyUpdate(input, sender),
    'board-collaboration:set-awareness': async (input, sender) => (await open()).setAwareness(input, sender),
  };

  return {
    extensions: {
      pageChannels,
      hasUnconfirmedCollaborationChanges: () => service?.hasUnconfirmedCollaborationChanges() ?? false,
    },
    hasPendingWork: () => service?.hasPendingWork() ?? false,
  };
}
