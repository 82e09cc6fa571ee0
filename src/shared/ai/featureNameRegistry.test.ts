/*
 * Checks how features, domains and menu ids resolve to product names, with null for unknown keys.
 */
import { expect, it } from 'vitest';
import {
  getFeatureBaseName,
  getMenuItemDisplayName,
  getProductName,
  productForFeatureDomain,
} from './featureNameRegistry.ts';

// The joined key is tried first, then the feature alone: "material-visualizer:interior" misses but
// "material-visualizer" hits, whereas "detail-edit" has no entry without a domain.
it.each([
  ['detail-edit', 'architecture', 'archEdit'],
  ['detail-edit', undefined, null],
  ['detail-edit', 'garden', null],
  ['material-visualizer', 'interior', 'selectAndChange'],
  ['img2img', 'interior', null],
  ['constructor', undefined, null],
])('%s with the domain %s is the product %s', (feature, domain, product) => {
  expect(productForFeatureDomain(feature, domain)).toBe(product);
});

it('matches keys with their exact letter case', () => {
  expect(getMenuItemDisplayName('bgremove')).toBe('BG Remover');
  expect(getMenuItemDisplayName('bgRemove')).toBeNull();
  expect(getFeatureBaseName('IMG2STYLE')).toBe('Interior/Arch Preset');
  expect(getFeatureBaseName('Img2Style')).toBeNull();
  expect(getProductName('adjust')).toBe('Adjust');
});
