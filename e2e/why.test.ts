import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 20 }), customersPerProject: 5 },
  { why: () => import('./areas/why.ts') },
);
