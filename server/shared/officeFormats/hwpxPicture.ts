/** Writes a picture of a Hangul document, so that it fits on the page. */
import { marginXml, positionXml, sizeXml, TEXT_WIDTH, UNITS_PER_PX } from './hwpxTable.ts';
import type { VettedPicture } from './pictureInfo.ts';
import { element } from './xml.ts';

export interface PlacedPicture extends VettedPicture {
  /** Id of the picture's file in the package. */
  id: string;
}

const TEXT_HEIGHT = 65_000;
const MAX_ENLARGEMENT = 4;
const UNCHANGED = { e1: 1, e2: 0, e3: 0, e4: 0, e5: 1, e6: 0 };

/** `shownWidth` is the width in the page editor, in pixels; 0 if the user didn't set one. */
export function hwpxPicture(picture: PlacedPicture, shownWidth: number, objectId: number): string {
  const natural = { width: picture.width * UNITS_PER_PX, height: picture.height * UNITS_PER_PX };
  const { width, height } = fittedSize(picture, shownWidth);
  const scale = { ...UNCHANGED, e1: factorOf(width, natural.width), e5: factorOf(height, natural.height) };
  const corners = [
    [0, 0],
    [natural.width, 0],
    [natural.width, natural.height],
    [0, natural.height],
  ];
  return element(
    'hp:pic',
    {
      id: objectId,
      zOrder: objectId,
      numberingType: 'PICTURE',
      textWrap: 'TOP_AND_BOTTOM',
      textFlow: 'BOTH_SIDES',
      lock: 0,
      dropcapstyle: 'None',
      href: '',
      groupLevel: 0,
      instid: objectId,
      reverse: 0,
    },
    element('hp:offset', { x: 0, y: 0 }),
    element('hp:orgSz', natural),
    element('hp:curSz', { width, height }),
    element('hp:flip', { horizontal: 0, vertical: 0 }),
    element('hp:rotationInfo', {
      angle: 0,
      centerX: Math.round(width / 2),
      centerY: Math.round(height / 2),
      rotateimage: 1,
    }),
    element(
      'hp:renderingInfo',
      {},
      element('hc:transMatrix', UNCHANGED),
      element('hc:scaMatrix', scale),
      element('hc:rotMatrix', UNCHANGED),
    ),
    element('hc:img', { binaryItemIDRef: picture.id, bright: 0, contrast: 0, effect: 'REAL_PIC', alpha: 0 }),
    element('hp:imgRect', {}, ...corners.map(([x, y], index) => element(`hc:pt${index}`, { x, y }))),
    element('hp:imgClip', { left: 0, right: natural.width, top: 0, bottom: natural.height }),
    marginXml('hp:inMargin', 0, 0),
    element('hp:imgDim', { dimwidth: natural.width, dimheight: natural.height }),
    element('hp:effects'),
    sizeXml(width, height),
    positionXml({ treatAsChar: 1, horzRelTo: 'PARA' }),
    marginXml('hp:outMargin', 0, 0),
  );
}

function fittedSize(picture: PlacedPicture, shownWidth: number): { width: number; height: number } {
  const pixels = shownWidth > 0 ? Math.min(shownWidth, MAX_ENLARGEMENT * picture.width) : picture.width;
  const width = Math.min(Math.round(pixels * UNITS_PER_PX), TEXT_WIDTH);
  const height = Math.round((width * picture.height) / picture.width);
  const fitted =
    height > TEXT_HEIGHT
      ? { width: Math.round((width * TEXT_HEIGHT) / height), height: TEXT_HEIGHT }
      : { width, height };
  return { width: Math.max(1, fitted.width), height: Math.max(1, fitted.height) };
}

function factorOf(size: number, natural: number): number {
  return Number((size / natural).toFixed(6));
}
