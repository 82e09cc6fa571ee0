/**
 * Texts that were typed into a shape are separate objects in front of it. They move with the shape. The same applies to
 * the texts, arrowheads and other parts of imported shapes.
 */
import type { Canvas, FabricObject, Point } from 'fabric';
import { isLocked } from './controls.ts';

export function createShapeLabels(canvas: Canvas, ownObjects: () => FabricObject[]) {
  /** The distance of each label from the center of its shape, after the last change. */
  let distances = new Map<FabricObject, Point>();

  function labelsWithShape(): [label: FabricObject, shape: FabricObject][] {
    const objects = ownObjects();
    return objects
      .filter(({ sornLabelOf }) => sornLabelOf)
      .flatMap((label) => {
        const shape = objects.find(({ id }) => id === label.sornLabelOf);
        return shape ? [[label, shape] as [FabricObject, FabricObject]] : [];
      });
  }

  /** Moves the labels to their shapes, except for labels that the user has selected. */
  function follow(): void {
    const selected = canvas.getActiveObjects();
    for (const [label, shape] of labelsWithShape()) {
      const distance = distances.get(label);
      if (distance && !selected.includes(label)) moveTo(label, shape.getCenterPoint().add(distance));
    }
  }

  canvas.on('object:scaling', follow);
  canvas.on('object:moving', () => {
    // A label covers the middle of its shape, where most users start to drag.
    const selected = canvas.getActiveObjects();
    for (const [label, shape] of labelsWithShape()) {
      const distance = distances.get(label);
      if (!distance || !selected.includes(label) || selected.includes(shape) || isLocked(shape)) continue;
      moveTo(shape, label.getCenterPoint().subtract(distance));
    }
    follow();
  });

  return {
    follow,
    /** Call it after every change, and when other objects are on the canvas. */
    remember(): void {
      distances = new Map(
        labelsWithShape().map(([label, shape]) => [label, label.getCenterPoint().subtract(shape.getCenterPoint())]),
      );
    },
  };
}

function moveTo(object: FabricObject, center: Point): void {
  // Rounding errors would otherwise become changes of the page.
  if (center.distanceFrom(object.getCenterPoint()) < 0.01) return;
  object.setPositionByOrigin(center, 'center', 'center');
  object.setCoords();
}

/** Returns whether the object is the label of one of the others, the shape of such a label, or another label of it. */
export function movesWith(object: FabricObject, others: ReadonlySet<FabricObject>): boolean {
  const shapeId = shapeIdOf(object);
  return shapeId !== undefined && [...others].some((other) => shapeIdOf(other) === shapeId);
}

const shapeIdOf = ({ id, sornLabelOf }: FabricObject) => sornLabelOf ?? id;

/**
 * Adds the labels of the given shapes, and the shapes of the given labels, so that both are copied, moved and deleted
 * together. A click on a shape often selects its label.
 */
export function withLabels(objects: readonly FabricObject[], own: readonly FabricObject[]): FabricObject[] {
  const chosen = new Set(objects);
  return [...objects, ...own.filter((object) => !chosen.has(object) && movesWith(object, chosen))];
}

/** Call it after objects got new ids. Otherwise, a copied label would move with the original shape. */
export function renewLabelLinks(objects: readonly FabricObject[], newIds: ReadonlyMap<unknown, string>): void {
  for (const object of objects) if (object.sornLabelOf) object.sornLabelOf = newIds.get(object.sornLabelOf);
}
