import { createStoredChoice } from '../ui/storedChoice.ts';
import type { ListLayout } from './ProjectList.tsx';
import { PROJECT_ORDERS, type ProjectOrder } from './projectItems.ts';

export const orderSetting = createStoredChoice<ProjectOrder>({
  key: 'tarvexbrd.projectOrder',
  values: PROJECT_ORDERS,
  system: () => 'edited',
});

export const layoutSetting = createStoredChoice<ListLayout>({
  key: 'tarvexbrd.projectLayout',
  values: ['grid', 'rows'],
  system: () => 'grid',
});
