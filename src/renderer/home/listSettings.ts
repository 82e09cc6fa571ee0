import { PROJECT_ORDERS, type ProjectOrder } from '../project/projectItems.ts';
import { createStoredChoice } from '../ui/storedChoice.ts';
import type { ListLayout } from './ProjectList.tsx';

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
