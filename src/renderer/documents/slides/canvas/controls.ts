/** The handles of objects, and which changes each kind of object allows. */
import { Control, FabricImage, type FabricObject, Group, InteractiveFabricObject, IText, Point, Textbox } from 'fabric';
import { changedBubble } from '../objects/bubble.ts';
import { isLineObject, lineControls, lineKindOf } from '../objects/lines.ts';

/** In screen pixels. */
export const CLICK_REACH = 6;
const ACCENT = '#4f7fe8';
const HOLLOW_TOOLS = /^(?:pen|review-cloud|review-callout|speech-bubble|measure-)/;

export function setControlLook(): void {
  InteractiveFabricObject.ownDefaults = {
    ...InteractiveFabricObject.ownDefaults,
    cornerStyle: 'circle',
    cornerColor: '#ffffff',
    cornerStrokeColor: ACCENT,
    borderColor: ACCENT,
    cornerSize: 10,
    transparentCorners: false,
    borderScaleFactor: 1.5,
  };
}

export function isLocked(object: FabricObject): boolean {
  return Boolean(object.sornLocked || object.sornCompatibilityLocked || object.sornMasterObject);
}

export function applyControls(object: FabricObject): void {
  object.set(lockInteractionProps(object));
  // Their boxes would catch the clicks on everything inside, or be as thin as the line.
  if (isLineObject(object) || HOLLOW_TOOLS.test(object.sornTool ?? '')) {
    object.set({ perPixelTargetFind: true, padding: CLICK_REACH });
  }
  if (isLineObject(object)) {
    const { start, end, control } = lineControls();
    object.controls = { start, end, ...(lineKindOf(object) === 'arc' && { control }) } as Record<string, Control>;
    object.hasBorders = false;
  }
  // The handles at the sides would distort plans and letters. Only those of a text box change its width instead.
  if (object instanceof FabricImage || object.sornTable || object instanceof IText) {
    const changesWidth = object instanceof Textbox;
    object.setControlsVisibility({ ml: changesWidth, mr: changesWidth, mt: false, mb: false });
  }
  if (isBubble(object)) object.controls = { sornCalloutAnchor: anchorControl() };
}

export function lockInteractionProps(object: FabricObject) {
  const isMasterObject = object.sornMasterObject === true;
  const locked = isLocked(object);
  const isMeasure = object.sornTool?.startsWith('measure-') === true;
  // A pin is so small that resize handles would cover its number and get in the way of a drag.
  const isPin = object.sornTool === 'review-pin';
  const isFixedSize = locked || isMeasure || isPin || isBubble(object);
  return {
    selectable: !isMasterObject,
    evented: !isMasterObject,
    hasControls: !locked && !isMeasure && !isPin,
    lockMovementX: locked,
    lockMovementY: locked,
    lockScalingX: isFixedSize,
    lockScalingY: isFixedSize,
    lockRotation: isFixedSize,
    hoverCursor: locked ? 'default' : null,
    ...(object instanceof Textbox && { editable: !locked }),
  };
}

export function isBubble(object: FabricObject): object is Group {
  return object instanceof Group && (object.sornTool === 'review-callout' || object.sornTool === 'speech-bubble');
}

/**
 * The handle at the tip of the tail. The bubble is redrawn within the same object, because a new object would end the
 * drag.
 */
function anchorControl(): Control {
  return new Control({
    cursorStyle: 'crosshair',
    actionName: 'moveCalloutAnchor',
    sizeX: 16,
    sizeY: 16,
    positionHandler: (_size, _matrix, object) =>
      new Point((object as FabricObject).sornCalloutAnchor ?? { x: 0, y: 0 })
        .transform(object.calcTransformMatrix())
        .transform(object.getViewportTransform()),
    actionHandler: (_event, { target }, x, y) => {
      if (!isBubble(target)) return false;
      const next = changedBubble(target, { anchor: { x, y } });
      if (!next) return false;
      replaceParts(target, next);
      return true;
    },
  });
}

/** Replaces the parts of `target` with those of `next`, so that the object itself stays the same. */
export function replaceParts(target: Group, next: Group): void {
  target.remove(...target.getObjects());
  target.set({ angle: 0, scaleX: 1, scaleY: 1 });
  // Parts outside of a group have canvas coordinates. The group then adjusts its size to them.
  target.add(...next.removeAll());
  target.set({ sornCalloutAnchor: next.sornCalloutAnchor, sornMarkColor: next.sornMarkColor, dirty: true });
  target.setCoords();
}
