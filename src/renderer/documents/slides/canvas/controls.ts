/** What can be done with an object: its handles, and the locks that follow from where it comes from. */
import { Control, type FabricObject, Group, InteractiveFabricObject, Point, Textbox } from 'fabric';
import { changedBubble } from '../objects/bubble.ts';
import { isLineObject, lineControls, lineKindOf } from '../objects/lines.ts';

const ACCENT = '#4f7fe8';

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
  if (isLineObject(object)) {
    const { start, end, control } = lineControls();
    object.controls = { start, end, ...(lineKindOf(object) === 'arc' && { control }) } as Record<string, Control>;
    object.hasBorders = false;
  }
  if (isBubble(object)) {
    object.controls = { sornCalloutAnchor: anchorControl() };
    keepSharp(object);
  }
}

/** The library draws cached pictures between the pixels of the screen, which blurs small texts. */
function keepSharp(bubble: Group): void {
  for (const object of [bubble, ...bubble.getObjects()]) object.objectCaching = false;
}

export function lockInteractionProps(object: FabricObject) {
  const isOutOfReach = object.sornMasterObject === true;
  const locked = isLocked(object);
  const isMeasure = object.sornTool?.startsWith('measure-') === true;
  // A pin is as small as its handles, which would hide its number and get in the way of a drag.
  const isPin = object.sornTool === 'review-pin';
  const isFixedSize = locked || isMeasure || isPin || isBubble(object);
  return {
    selectable: !isOutOfReach,
    evented: !isOutOfReach,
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

/** Moves the tip of the tail. The bubble is drawn again in place, so that the drag goes on with the same object. */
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
      takeParts(target, next);
      return true;
    },
  });
}

/** Shows what `next` shows, as the same object. */
export function takeParts(target: Group, next: Group): void {
  target.remove(...target.getObjects());
  target.set({ angle: 0, scaleX: 1, scaleY: 1 });
  // Outside of a group, parts have places on the canvas; the group then fits itself around them.
  target.add(...next.removeAll());
  keepSharp(target);
  target.set({ sornCalloutAnchor: next.sornCalloutAnchor, dirty: true });
  target.setCoords();
}
