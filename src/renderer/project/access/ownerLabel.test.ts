/*
 * Checks that a list of projects gets labels that tell equal names apart, with details added only
 * where they are needed.
 */
import { expect, it } from 'vitest';
import { projectLabels } from './ownerLabel.ts';

it('distinguishes projects with the same name', () => {
  const plans = { id: 'plans', name: 'Plans', boards: [] };
  const old = { id: 'old', name: 'Old', boards: [] };
  const team = {
    id: 'team',
    name: 'Plans',
    organizationId: 'org',
    organizationName: 'Studio',
    scopeType: 'team',
    boards: [],
  };
  const items = [
    { folder: plans, board: { id: '1', name: 'House', updatedAt: '2026-01-02T03:04:00Z' } },
    { folder: plans, board: { id: '2', name: 'House', updatedAt: '2026-01-03T03:04:00Z' } },
    { folder: old, board: { id: '3', name: 'House' } },
    { folder: team, board: { id: '4', name: 'House' } },
    { folder: plans, board: { id: '5', name: 'Office' } },
  ];
  const labels = items.map(projectLabels(items));
  // The first two share both name and folder and differ only in their update time, so their labels
  // are only required to be unique. "Office" occurs once and stays bare.
  expect(new Set(labels).size).toBe(5);
  expect(labels.slice(2)).toEqual(['House · Old', 'House · Studio', 'Office']);
});
