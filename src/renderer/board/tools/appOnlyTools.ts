/**
 * Some tools need a channel that exists only in the desktop program. Elsewhere, a single entry replaces all of them.
 */
import { MonitorDown } from 'lucide-react';
import { hasDesktopBridge } from '../../bridge/index.ts';
import type { TextKey } from '../../locales/index.ts';
import type { BoardTool } from './boardTool.ts';

export const APP_ONLY_BUNDLE = 'appOnlyBundle';

export function bundleAppOnlyTools(
  tools: readonly BoardTool[],
  label: TextKey,
  isAvailable: (channel: string) => boolean = hasDesktopBridge,
): readonly BoardTool[] {
  const isMissing = ({ appOnlyChannel }: BoardTool) => appOnlyChannel !== undefined && !isAvailable(appOnlyChannel);
  const first = tools.findIndex(isMissing);
  const channel = tools[first]?.appOnlyChannel;
  if (!channel) return tools;
  const bundle: BoardTool = { id: APP_ONLY_BUNDLE, label, icon: MonitorDown, appOnlyChannel: channel };
  return tools.flatMap((tool, index) => (index === first ? [bundle] : isMissing(tool) ? [] : [tool]));
}
