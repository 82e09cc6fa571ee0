/*
 * Renders the tour's navigation: type buttons, scene buttons and web links, each left out when it
 * has nothing to offer. In the dropdown layout, the panel belongs to a title button and local
 * state decides whether it is open; in other layouts it stays visible and that state has no
 * effect. The selection is not held here: clicks go out through onType and onScene, and the marked
 * entries follow the typeId and sceneId that are passed in.
 */
import { ChevronDown, ExternalLink } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import type { VrMenuDesign, VrOverlayPosition, VrProjectMenu, VrType } from '../../../../shared/vr/model.ts';
import {
  darkenColor,
  VR_VIEWER_MENU_BAR_BG_ALPHA,
  VR_VIEWER_MENU_ITEM_HOVER_DARKEN_RATIO,
  VR_VIEWER_MENU_TITLE_SCALE_MULTIPLIER,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { useEscape } from '../../../ui/escape.ts';
import { useVrAssetUrl } from '../assets.tsx';
import type { ViewerTexts } from '../viewerTexts.ts';
import { type VrSceneMenuItem, webLinkOf } from '../viewerTour.ts';
import styles from './TourMenu.module.css';

export interface TourMenuProps {
  title: string;
  menu: VrProjectMenu;
  design: VrMenuDesign;
  /**
   * Places the panel of the dropdown layout only. With y above 0.5 it opens upwards. The share x
   * applies to the panel and its container alike: 0 aligns their left edges, 0.5 their centres and
   * 1 their right edges.
   */
  position: VrOverlayPosition;
  types: readonly VrType[];
  typeId: string | null;
  scenes: readonly VrSceneMenuItem[];
  sceneId: string | null;
  texts: ViewerTexts;
  onType: (id: string) => void;
  onScene: (id: string) => void;
}

export function TourMenu(props: TourMenuProps) {
  const { title, menu, design, position, types, typeId, scenes, sceneId, texts, onType, onScene } = props;
  const [isOpen, setOpen] = useState(false);
  useEscape(isOpen, () => setOpen(false));
  // For a link without a usable result, the empty array makes flatMap drop the entry.
  const links = menu.links.flatMap((link) => webLinkOf(link) ?? []);
  const hasTypes = menu.showTypeSelector && types.length > 1;
  const hasScenes = menu.showSceneMenu && scenes.length > 0;
  const isDropdown = design.layout === 'dropdown';
  // Without a title, the dropdown button shows the current scene's name if the scene list is on,
  // otherwise the general menu text. Other layouts don't use this fallback: they show the title or
  // no heading.
  const heading = title || (hasScenes ? (scenes.find(({ id }) => id === sceneId)?.name ?? texts.menu) : texts.menu);
  if (!title && !hasTypes && !hasScenes && links.length === 0) return null;

  // The cast is needed because CSSProperties doesn't know custom property names. The bar's alpha
  // is a share from 0 to 1, so it is multiplied by 100 for color-mix.
  const looks = {
    '--menu-scale': design.scale,
    '--text-scale': design.textScale,
    '--title-scale': VR_VIEWER_MENU_TITLE_SCALE_MULTIPLIER,
    '--menu-bar': `color-mix(in srgb, ${design.barBgColor} ${VR_VIEWER_MENU_BAR_BG_ALPHA * 100}%, transparent)`,
    '--menu-bar-hover': darkenColor(design.barBgColor),
    '--menu-panel': design.panelColor,
    '--menu-item-hover': darkenColor(design.panelColor, VR_VIEWER_MENU_ITEM_HOVER_DARKEN_RATIO),
    '--menu-text': design.textColor,
  } as CSSProperties;

  // Inside the view at every position of the menu.
  const listPlace: CSSProperties = {
    [position.y > 0.5 ? 'bottom' : 'top']: '100%',
    left: `${position.x * 100}%`,
    transform: `translateX(${-position.x * 100}%)`,
  };

  const content = (
    <>
      {hasTypes && (
        <ul aria-label={texts.types}>
          {types.map(({ id, name }) => (
            <li key={id}>
              <button type="button" aria-pressed={id === typeId} onClick={() => onType(id)}>
                {name}
              </button>
            </li>
          ))}
        </ul>
      )}
      {hasScenes && (
        <ul aria-label={texts.scenes}>
          {scenes.map(({ id, name, thumbnailAssetId }) => (
            <li key={id}>
              <button
                type="button"
                aria-current={id === sceneId || undefined}
                onClick={() => {
                  // Choosing a scene closes the dropdown. Choosing a type doesn't, so the scene
                  // list of the new type can be used right away.
                  onScene(id);
                  setOpen(false);
                }}
              >
                {design.layout === 'thumbnail' && <SceneThumbnail assetId={thumbnailAssetId} />}
                <span>{name}</span>
              </button>
            </li>
          ))}
        </ul>
      )}
      {links.length > 0 && (
        <ul>
          {links.map(({ label, url }, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two links may be identical
            <li key={position}>
              <a href={url} target="_blank" rel="noopener noreferrer">
                <span>{label}</span>
                <ExternalLink size={13} aria-hidden />
              </a>
            </li>
          ))}
        </ul>
      )}
    </>
  );

  return (
    <nav
      className={styles.menu}
      style={looks}
      aria-label={texts.menu}
      data-layout={design.layout}
      data-align={design.align}
      data-dividers={design.showDividers || undefined}
    >
      {isDropdown ? (
        <button type="button" className={styles.menuTitle} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <span>{heading}</span>
          <ChevronDown size={16} aria-hidden />
        </button>
      ) : (
        title && <p className={styles.menuTitle}>{title}</p>
      )}
      {(!isDropdown || isOpen) && (
        <div className={styles.menuPanel} style={isDropdown ? listPlace : undefined}>
          {content}
        </div>
      )}
    </nav>
  );
}

/**
 * A component of its own because useVrAssetUrl is a hook: called inside the scene loop, the number
 * of hook calls would change with the number of scenes.
 */
function SceneThumbnail({ assetId }: { assetId: string | null }) {
  const url = useVrAssetUrl(assetId);
  return url ? <img src={url} alt="" draggable={false} /> : <i />;
}
