import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 40 }), customersPerProject: 40 },
  {
    demo: () => import('./areas/demo.ts'),
    'local-data': () => import('./areas/local-data.ts'),
    ads: () => import('./areas/ads.ts'),
    answers: () => import('./areas/answers.ts'),
  },
);
