import { lazy, Suspense } from 'react';
import { setAppWizardOpen, useAppWizard } from './store.ts';

const AppWizardOverlay = lazy(async () => ({
  default: (await import('./app-wizard.tsx')).AppWizardOverlay,
}));

/** It is loaded when it opens for the first time. */
export function AppWizard() {
  const { isOpen } = useAppWizard();
  return (
    isOpen && (
      <Suspense fallback={null}>
        <AppWizardOverlay onClose={() => setAppWizardOpen(false)} />
      </Suspense>
    )
  );
}
