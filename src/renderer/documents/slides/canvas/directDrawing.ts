/**
 * Draws objects directly on the canvas. The canvas library would first draw each of them into a cache, and then copy that at
 * fractional pixels and with a limited size, which blurs texts.
 */
import { FabricObject } from 'fabric';

const { shouldCache } = FabricObject.prototype;

FabricObject.prototype.shouldCache = function () {
  // The parts of a transparent object would show through each other.
  this.ownCaching = shouldCache.call(this) && (this.opacity < 1 || this.needsItsOwnCache());
  return this.ownCaching;
};
