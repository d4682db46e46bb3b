import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 20 }) },
  {
    'coding-agents': () => import('./areas/coding-agents.ts'),
    'cofounder-screens': () => import('./areas/cofounder-screens.ts'),
  },
);
