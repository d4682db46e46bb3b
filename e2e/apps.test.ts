import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 40 }), customersPerProject: 5 },
  {
    analytics: () => import('./areas/analytics.ts'),
    'keyword-tracker': () => import('./areas/keyword-tracker.ts'),
    'app-page': () => import('./areas/app-page.ts'),
  },
);
