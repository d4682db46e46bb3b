import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 2 }), customersPerProject: 5 },
  {
    connector: () => import('./areas/connector.ts'),
    'desktop-tools': () => import('./areas/desktop-tools.ts'),
    'app-wizard': () => import('./areas/app-wizard.ts'),
  },
);
