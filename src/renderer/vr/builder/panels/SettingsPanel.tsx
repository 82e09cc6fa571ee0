import {
  Image,
  Layers,
  ListTree,
  type LucideIcon,
  Map as MapIcon,
  Megaphone,
  MessageSquareText,
  Palette,
  PanelRight,
  PictureInPicture2,
  SlidersHorizontal,
} from 'lucide-react';
import { type ComponentType, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../../ui/index.ts';
import { createStoredChoice, useStoredChoice } from '../../../ui/storedChoice.ts';
import { useWorkspace } from '../workspaceContext.ts';
import { DesignPanel } from './DesignPanel.tsx';
import { FloatingPanel } from './FloatingPanel.tsx';
import { FloorplanPanel } from './FloorplanPanel.tsx';
import { HotspotPanel } from './HotspotPanel.tsx';
import { LeadFormPanel } from './LeadFormPanel.tsx';
import { MenuPanel } from './MenuPanel.tsx';
import { NoticePanel } from './NoticePanel.tsx';
import { OptionsPanel } from './OptionsPanel.tsx';
import { ScenePanel } from './ScenePanel.tsx';
import styles from './SettingsPanel.module.css';
import { ViewerPanel } from './ViewerPanel.tsx';

const PANELS = {
  scene: { icon: Image, Panel: ScenePanel },
  floorplans: { icon: MapIcon, Panel: FloorplanPanel },
  options: { icon: Layers, Panel: OptionsPanel },
  menu: { icon: ListTree, Panel: MenuPanel },
  notice: { icon: Megaphone, Panel: NoticePanel },
  leadForm: { icon: MessageSquareText, Panel: LeadFormPanel },
  viewer: { icon: SlidersHorizontal, Panel: ViewerPanel },
  design: { icon: Palette, Panel: DesignPanel },
} as const satisfies Record<string, { icon: LucideIcon; Panel: ComponentType }>;
type PanelName = keyof typeof PANELS;
const PANEL_NAMES = Object.keys(PANELS) as PanelName[];

const panelPlace = createStoredChoice({
  key: 'tarvexbrd.vrPanelPlace',
  values: ['docked', 'floating'],
  system: () => 'docked',
});

/**
 * All settings by topic. A selected hotspot replaces the settings of its scene. Users can detach the settings from the
 * side of the window, so that the panorama gets more room.
 */
export function SettingsPanel() {
  const { t } = useTranslation('vrBuilder');
  const { isReadOnly, selection, select } = useWorkspace();
  const [name, setName] = useState<PanelName>('scene');
  const place = useStoredChoice(panelPlace);
  useEffect(() => {
    if (selection) setName('scene');
  }, [selection]);

  const isHotspot = name === 'scene' && selection !== null;
  const Panel = isHotspot ? HotspotPanel : PANELS[name].Panel;
  const title = t(isHotspot ? 'hotspot.title' : `panels.${name}`);
  // Each topic starts at its top. Another hotspot keeps the scroll position, so that users can compare them.
  const topic = isHotspot ? 'hotspot' : name;
  const isFloating = place.value === 'floating';
  const header = (
    <div className={styles.header}>
      <h2>{title}</h2>
      <IconButton
        icon={isFloating ? PanelRight : PictureInPicture2}
        size="sm"
        label={t(isFloating ? 'panels.dock' : 'panels.detach')}
        onClick={() => place.choose(isFloating ? 'docked' : 'floating')}
      />
    </div>
  );
  const settings = (
    <fieldset key={isHotspot ? selection.id : name} className={styles.fields} disabled={isReadOnly}>
      <Panel />
    </fieldset>
  );
  return (
    <aside className={styles.settings} aria-label={t('panels.title')}>
      <nav className={styles.rail}>
        {PANEL_NAMES.map((panel) => {
          const { icon: Icon } = PANELS[panel];
          return (
            <button
              key={panel}
              type="button"
              aria-current={panel === name || undefined}
              onClick={() => {
                setName(panel);
                select(null);
              }}
            >
              <Icon size={18} strokeWidth={1.6} aria-hidden />
              <span>{t(`panels.${panel}`)}</span>
            </button>
          );
        })}
      </nav>
      {isFloating ? (
        <FloatingPanel
          key={topic}
          storageKey="tarvexbrd.vrPanelRect"
          firstPlace={besideRail()}
          label={title}
          header={header}
        >
          {settings}
        </FloatingPanel>
      ) : (
        <section key={topic} className={styles.panel} aria-label={title}>
          {header}
          {settings}
        </section>
      )}
    </aside>
  );
}

/** Below the toolbar, where the panel was attached. */
const besideRail = () => ({ left: innerWidth - 400, top: 112 });
