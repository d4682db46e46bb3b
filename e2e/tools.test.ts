import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 2 }), customersPerProject: 5 },
  {
    connector: () => import('./areas/connector.ts'),
    // Before the day's look at all keywords begins, for which a new app's would wait.
    'app-wizard': () => import('./areas/app-wizard.ts'),
    'desktop-tools': () => import('./areas/desktop-tools.ts'),
  },
);
