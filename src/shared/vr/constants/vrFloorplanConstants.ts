/**
 * Constants for floor plans and the markers of scenes. Positions of markers are fractions of the plan's width and
 * height.
 */

export const VR_FLOORPLAN_MEDIA_KIND = 'floorplan';
/** Larger plans are scaled down when they are imported. */
export const VR_FLOORPLAN_MAX_EDGE = 1500;

export const VR_FLOORPLAN_COORDINATE_MIN = 0;
export const VR_FLOORPLAN_COORDINATE_MAX = 1;
export const VR_FLOORPLAN_DEFAULT_MARKER_X = 0.5;
export const VR_FLOORPLAN_DEFAULT_MARKER_Y = 0.5;
export const VR_FLOORPLAN_DEFAULT_HEADING_OFFSET_RADIANS = 0;
