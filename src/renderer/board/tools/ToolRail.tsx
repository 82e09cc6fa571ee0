import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { textOf } from '../../locales/index.ts';
import { isPhoneLayout } from '../../ui/useIsPhone.ts';
import { useBoardView, useCanvas, useCanvasState } from '../canvas/CanvasContext.ts';
import { placeInView } from '../gestures/placeGesture.ts';
import { Choices } from '../toolbar/Choices.tsx';
import { AppOnlyBundleButton } from './AppOnlyBundleButton.tsx';
import { APP_ONLY_BUNDLE, bundleAppOnlyTools } from './appOnlyTools.ts';
import type { BoardTool } from './boardTool.ts';
import { RailButton } from './RailButton.tsx';
import { RailGroup } from './RailGroup.tsx';
import { isToolRailOverflowing } from './railOverflow.ts';
import styles from './ToolRail.module.css';
import { type RailEntry, railEntries } from './toolGroups.ts';
import { toolOptions } from './toolOptions.ts';

/** The tool rail. It shows labels if there is enough space. */
export function ToolRail() {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const chosen = canvas.features.toolOf(useCanvasState(({ tool }) => tool));
  const isEditable = useBoardView(({ editable }) => editable);
  const rail = useRef<HTMLElement>(null);
  const [isCompact, setCompact] = useState(false);
  const [hasOptions, setHasOptions] = useState(true);

  useLayoutEffect(() => {
    const element = rail.current;
    if (!element) return;
    const observer = new ResizeObserver(() => setCompact(isToolRailOverflowing(element)));
    observer.observe(element);
    // Observe the parent as well. The compact rail does not grow with the window, so it would never switch back to
    // labels.
    if (element.parentElement) observer.observe(element.parentElement);
    return () => observer.disconnect();
  }, []);

  useEffect(() => {
    setHasOptions(true);
    if (!chosen?.group) return;
    toolOptions.setState(({ lastTools }) => ({ lastTools: { ...lastTools, [String(chosen.group)]: chosen.id } }));
  }, [chosen]);

  const offered = canvas.features.tools.filter(
    (tool) => (isEditable || tool.readOnly) && (tool.isAllowed?.(canvas) ?? true),
  );
  const entries = railEntries(bundleAppOnlyTools(offered, 'common:appOnly.bundle'));
  const pickUp = (tool: BoardTool) => {
    setHasOptions(true);
    if (tool.run) tool.run(canvas);
    else canvas.setTool(tool.id);
  };
  return (
    <>
      <nav
        ref={rail}
        className={styles.rail}
        aria-label={t('tools.label')}
        data-compact={isCompact || undefined}
        data-own-pointer
        data-tool-rail
      >
        <div className={styles.tools}>
          {entries.map((entry) => (
            <Entry key={entry.id} entry={entry} chosen={chosen} compact={isCompact} onPick={pickUp} />
          ))}
        </div>
      </nav>
      {chosen && isEditable && hasOptions && (
        <ToolOptions
          chosen={chosen}
          entries={entries}
          onPick={pickUp}
          // On a phone, the panel covers the place where the user wants to add the node.
          onChoose={() => setHasOptions(!isPhoneLayout())}
        />
      )}
    </>
  );
}

interface EntryProps {
  entry: RailEntry;
  chosen: BoardTool | undefined;
  compact: boolean;
  onPick: (tool: BoardTool) => void;
}

function Entry({ entry, chosen, compact, onPick }: EntryProps) {
  const canvas = useCanvas();
  if (entry.id === APP_ONLY_BUNDLE) return <AppOnlyBundleButton compact={compact} />;
  if ('tool' in entry) {
    const { id, label, icon, shortcut, run } = entry.tool;
    return (
      <RailButton
        id={id}
        label={textOf(label)}
        icon={icon}
        shortcut={shortcut}
        compact={compact}
        aria-pressed={run ? undefined : entry.tool === chosen}
        onClick={() => onPick(entry.tool)}
      />
    );
  }
  if (!entry.group.picksUpLast) {
    // Nothing in a menu says that the next click places the node, so add it at once, like documents.
    const insert = (tool: BoardTool) =>
      tool.create && !tool.Options ? placeInView(canvas, tool.create) : onPick(tool);
    return <RailGroup {...entry} chosen={chosen} compact={compact} onPick={insert} />;
  }
  const { id, group, tools } = entry;
  return (
    <RailButton
      id={id}
      label={textOf(group.label)}
      icon={group.icon}
      compact={compact}
      aria-pressed={chosen?.group === id}
      onClick={() => {
        const last = toolOptions.getState().lastTools[id];
        const tool = tools.find((candidate) => candidate.id === last) ?? tools[0];
        if (tool) onPick(tool);
      }}
    />
  );
}

interface ToolOptionsProps {
  chosen: BoardTool;
  entries: readonly RailEntry[];
  onPick: (tool: BoardTool) => void;
  onChoose: () => void;
}

/** The panel beside the rail, with the other tools of the group and the settings of the current tool. */
function ToolOptions({ chosen, entries, onPick, onChoose }: ToolOptionsProps) {
  const entry = entries.find(({ id }) => id === chosen.group);
  const group = entry && 'tools' in entry && entry.group.picksUpLast ? entry : null;
  const { Options } = chosen;
  if (!Options && !group) return null;
  return (
    <div className={styles.options} role="toolbar" aria-label={textOf(chosen.label)} data-own-pointer>
      {group && (
        <Choices
          label={textOf(group.group.label)}
          value={chosen.id}
          choices={group.tools.map(({ id, label }) => [id, textOf(label)])}
          onChange={(id) => group.tools.filter((tool) => tool.id === id).forEach(onPick)}
        />
      )}
      {Options && <Options onChoose={onChoose} />}
    </div>
  );
}
