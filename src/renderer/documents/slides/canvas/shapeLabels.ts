/**
 * Texts that were typed into a shape are separate objects in front of it. They are moved and rotated with the shape. The
 * same applies to the texts, arrowheads and other parts of imported shapes, and to the measures and marks on a plan. Otherwise,
 * these would show lengths beside their walls, and comments on the wrong room.
 */
import { type Canvas, FabricImage, type FabricObject, FabricText, Group, Path, Point, type TMat2D, util } from 'fabric';
import { isLocked } from './controls.ts';
import { newObjectId } from './markupObject.ts';
import { fixedPointOf } from './planMarks.ts';
import { imagesIn } from './planScale.ts';

/** The transform matrices of a label and its shape. */
interface Placement {
  label: TMat2D;
  shape: TMat2D;
}

export function createShapeLabels(canvas: Canvas, ownObjects: () => FabricObject[]) {
  /** The placement of each label after the last change. */
  let placements = new Map<FabricObject, Placement>();

  function labelsWithShape(): [label: FabricObject, shape: FabricObject][] {
    const objects = ownObjects();
    const shapeOf = shapesAmong(objects);
    return objects.flatMap((label) => {
      const shape = shapeOf(label);
      return shape ? [[label, shape] as [FabricObject, FabricObject]] : [];
    });
  }

  /**
   * Transforms the labels like their shapes, except for labels that the user has selected. Returns the measures whose plan
   * was resized or rotated, with the factor by which they have grown. Their texts have to be drawn again.
   */
  function follow(): Map<FabricObject, number> {
    const selected = new Set(canvas.getActiveObjects());
    const changed = new Map<FabricObject, number>();
    for (const [label, shape] of labelsWithShape()) {
      const before = placements.get(label);
      if (!before || selected.has(label)) continue;
      const matrix = matrixWithShape(label, shape, before);
      applyMatrix(label, matrix);
      const isMoved = matrix.slice(0, 4).every((value, index) => isClose(value, before.label[index]));
      if (label.sornMeasure && !isMoved) changed.set(label, growthOf(before.label, matrix));
    }
    return changed;
  }

  canvas.on('object:scaling', () => void follow());
  canvas.on('object:rotating', () => void follow());
  canvas.on('object:moving', () => {
    // A label covers the middle of its shape, where most users start to drag.
    const selected = new Set(canvas.getActiveObjects());
    for (const [label, shape] of labelsWithShape()) {
      const before = placements.get(label);
      if (!before || !label.sornLabelOf || !selected.has(label) || selected.has(shape) || isLocked(shape)) continue;
      const [, , , , x, y] = matrixWithShape(label, shape, before);
      const center = label.getCenterPoint().subtract(new Point(x, y)).add(shape.getCenterPoint());
      shape.setPositionByOrigin(center, 'center', 'center');
      shape.setCoords();
    }
    follow();
  });

  return {
    follow,
    /** Call it after every change, and when other objects are on the canvas. */
    remember(): void {
      placements = new Map(
        labelsWithShape().map(([label, shape]) => [
          label,
          { label: label.calcTransformMatrix(), shape: matrixOfShape(shape, label) },
        ]),
      );
    },
  };
}

/** Returns a function that finds the shape or plan with which an object is moved, if it is among these objects. */
export function shapesAmong(objects: readonly FabricObject[]): (label: FabricObject) => FabricObject | undefined {
  // A plan can be part of a group.
  const shapes = new Map([...imagesIn(objects), ...objects].map((object) => [object.id, object]));
  return ({ sornLabelOf, sornMeasure, sornPlanId }) => {
    const shapeId = sornLabelOf ?? sornMeasure?.planId ?? sornPlanId;
    return shapeId ? shapes.get(shapeId) : undefined;
  };
}

/**
 * Includes the size of an image, so that its frame also fits after the image was cropped. Measures and marks stay at the same
 * pixels of the file instead.
 */
function matrixOfShape(shape: FabricObject, label: FabricObject): TMat2D {
  const matrix = shape.calcTransformMatrix();
  if (!(shape instanceof FabricImage)) return matrix;
  const { width, height, cropX, cropY } = shape;
  const part: TMat2D = label.sornLabelOf
    ? [width, 0, 0, height, 0, 0]
    : [1, 0, 0, 1, -cropX - width / 2, -cropY - height / 2];
  return util.multiplyTransformMatrices(matrix, part);
}

/** Returns the matrix of the label after the changes of its shape. Texts in shapes keep their size, and stay readable. */
function matrixWithShape(label: FabricObject, shape: FabricObject, before: Placement): TMat2D {
  const placeOfEnd = isArrowhead(label, shape) && shape instanceof Path && nearestLineEnd(shape, before);
  if (placeOfEnd) {
    const change = util.multiplyTransformMatrices(
      placeOfEnd(shape.calcTransformMatrix()),
      util.invertTransform(placeOfEnd(before.shape)),
    );
    return util.multiplyTransformMatrices(change, before.label);
  }
  const change = util.multiplyTransformMatrices(matrixOfShape(shape, label), util.invertTransform(before.shape));
  const point = fixedPointOf(label)?.transform(before.label);
  if (point) {
    const { x, y } = point.transform(change).subtract(point);
    return util.multiplyTransformMatrices([1, 0, 0, 1, x, y], before.label);
  }
  const matrix = util.multiplyTransformMatrices(change, before.label);
  if (!(label instanceof FabricText) || shape instanceof FabricText) return matrix;
  const [a, b, c, d] = util.multiplyTransformMatrices(rotationOf(change), before.label);
  return [a, b, c, d, matrix[4], matrix[5]];
}

/** Returns whether the label is an arrowhead of an imported line. */
export function isArrowhead(label: FabricObject, shape: FabricObject): boolean {
  return (
    label.sornLabelOf === shape.id && !!shape.stroke && label.fill === shape.stroke && !(label instanceof FabricText)
  );
}

/**
 * Returns a function that converts the matrix of the line to the position and direction of its end at the arrowhead. The
 * arrowhead keeps its size, or a longer line would stretch it. Returns null for closed shapes.
 */
function nearestLineEnd({ path, pathOffset }: Path, before: Placement): ((line: TMat2D) => TMat2D) | null {
  const points = path.flatMap(([, ...numbers]) =>
    numbers.flatMap((x, index) => (index % 2 === 0 ? new Point(x, numbers[index + 1] ?? 0).subtract(pathOffset) : [])),
  );
  const [first, second] = points;
  const [beforeLast, last] = points.slice(-2);
  if (!first || !second || !beforeLast || !last || path.some(([command]) => command === 'Z')) return null;
  const head = new Point(before.label[4], before.label[5]);
  const distanceTo = (end: Point) => head.distanceFrom(end.transform(before.shape));
  const [tip, from] = distanceTo(first) < distanceTo(last) ? [first, second] : [last, beforeLast];
  return (line) => {
    const { x, y } = tip.transform(line);
    const start = from.transform(line);
    const angle = util.radiansToDegrees(Math.atan2(y - start.y, x - start.x));
    return util.multiplyTransformMatrices([1, 0, 0, 1, x, y], util.createRotateMatrix({ angle }));
  };
}

/** Returns only the rotation of a change, and none if the shape was mirrored. */
function rotationOf([a, b, c, d]: TMat2D): TMat2D {
  const angle = a * d < b * c ? 0 : util.radiansToDegrees(Math.atan2(b - c, a + d));
  return util.createRotateMatrix({ angle });
}

/** Rounding errors would otherwise become changes of the page. */
const isClose = (value: number, other = 0) => Math.abs(value - other) < 1e-6;

const growthOf = ([a, b]: TMat2D, [nextA, nextB]: TMat2D) => Math.hypot(nextA, nextB) / Math.hypot(a, b);

function applyMatrix(object: FabricObject, matrix: TMat2D): void {
  const before = object.calcTransformMatrix();
  if (matrix.every((value, index) => isClose(value, before[index]))) return;
  util.applyTransformToObject(object, matrix);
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

/**
 * Call it before copied objects are added to those of the page. Gives them new ids, also in groups. Otherwise, the labels,
 * measures and marks of the original would move with its copy. Free ids are kept: a plan that was cut and pasted still has its
 * measures.
 */
export function renewIds(objects: readonly FabricObject[], own: readonly FabricObject[]): void {
  const taken = new Set(withMembers(own).map(({ id }) => id));
  const newIds = new Map<string, string>();
  for (const object of withMembers(objects)) {
    const { id } = object;
    if (!id) continue;
    const newId = taken.has(id) ? newObjectId() : id;
    object.id = newId;
    if (object.sornKept) object.sornKept = { ...object.sornKept, id: newId };
    taken.add(newId);
    newIds.set(id, newId);
  }
  for (const object of withMembers(objects)) {
    const { sornLabelOf, sornMeasure, sornPlanId } = object;
    if (sornLabelOf) object.sornLabelOf = newIds.get(sornLabelOf);
    if (sornPlanId) object.sornPlanId = newIds.get(sornPlanId) ?? sornPlanId;
    const planId = sornMeasure?.planId && newIds.get(sornMeasure.planId);
    if (planId) object.sornMeasure = { ...sornMeasure, planId };
  }
}

function withMembers(objects: readonly FabricObject[]): FabricObject[] {
  return objects.flatMap((object) => [object, ...(object instanceof Group ? withMembers(object.getObjects()) : [])]);
}
