import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 20 }) },
  {
    keyboard: () => import('./areas/keyboard.ts'),
    actions: () => import('./areas/actions.ts'),
    'agents-and-workflows': () => import('./areas/agents-and-workflows.ts'),
    knowledge: () => import('./areas/knowledge.ts'),
  },
);
