import { createCompany } from '../demo/company.ts';
import { besideOutsideServices } from './outside.ts';

besideOutsideServices(
  { company: createCompany({ days: 40, reviewers: 10 }), customersPerProject: 5 },
  {
    reviews: () => import('./areas/reviews.ts'),
    social: () => import('./areas/social.ts'),
    seo: () => import('./areas/seo.ts'),
    'ai-visibility': () => import('./areas/ai-visibility.ts'),
    studio: () => import('./areas/studio.ts'),
    briefing: () => import('./areas/briefing.ts'),
  },
);
