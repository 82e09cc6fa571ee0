/** Boards that are edited together, as the program starts them. Nothing of it is loaded before a window opens one. */
import type { Page } from '../../../../desktop/contract.ts';
import type { LooseRecord } from '../../../../shared/ai/looseValues.ts';
import type { ProjectNeighbours } from '../projectNeighbours.ts';
import type {
  BoardCollaborationConnectionService,
  ConnectionServiceOptions,
} from './boardCollaborationConnectionService.ts';

export function createLiveBoards(
  options: Pick<
    ConnectionServiceOptions,
    'appVersion' | 'onDesktopUpdateRequired' | 'registerDurableCollaborationAuthority'
  >,
) {
  let service: BoardCollaborationConnectionService | null = null;

  async function open(): Promise<BoardCollaborationConnectionService> {
    const { createBoardCollaborationConnectionService } = await import('./boardCollaborationConnectionService.ts');
    service ??= createBoardCollaborationConnectionService(options);
    return service;
  }

  const pageChannels: ProjectNeighbours['pageChannels'] = {
    'board-collaboration:connect': async (input: LooseRecord, sender: Page) => (await open()).connect(input, sender),
    'board-collaboration:disconnect': async (input, sender) => (await open()).disconnect(input, sender),
    'board-collaboration:apply-update': async (input, sender) => (await open()).applyUpdate(input, sender),
    'board-collaboration:set-awareness': async (input, sender) => (await open()).setAwareness(input, sender),
  };

  return {
    neighbours: {
      pageChannels,
      hasUnconfirmedCollaborationChanges: () => service?.hasUnconfirmedCollaborationChanges() ?? false,
    },
    hasPendingWork: () => service?.hasPendingWork() ?? false,
  };
}
