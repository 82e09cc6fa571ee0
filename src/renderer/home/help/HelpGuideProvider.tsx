import { createContext, type ReactNode, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { useOnlineRetry } from '../../platform/useOnlineRetry.ts';
import { createHelpGuide, type HelpGuideController } from './helpGuide.ts';
import { HelpGuideContext } from './helpGuideContext.ts';

export const HelpControllerContext = createContext<HelpGuideController | null>(null);

/** Wrap it around all screens with tips, and around the settings that disable them. */
export function HelpGuideProvider({ userId, children }: { userId: string; children: ReactNode }) {
  const [controller] = useState(() => createHelpGuide(userId));
  const { state } = useStore(controller.store);
  // Without its progress, the guide shows no tips, and the account page lacks its settings.
  const attempt = useOnlineRetry(state === null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `attempt` repeats the request
  useEffect(() => void controller.load(), [controller, attempt]);
  const guide = useMemo(
    () =>
      state && {
        on: state.on,
        setOn: controller.setOn,
        restart: controller.restart,
        markAiConnectSeen: () => controller.markSeen('ai-connect'),
      },
    [state, controller],
  );
  return (
    <HelpControllerContext value={controller}>
      <HelpGuideContext value={guide}>{children}</HelpGuideContext>
    </HelpControllerContext>
  );
}
