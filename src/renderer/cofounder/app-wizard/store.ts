import { create } from 'zustand';

/** Whether the wizard is open; other areas open it with the co-founder's. */
export const useAppWizard = create<{ isOpen: boolean }>()(() => ({ isOpen: false }));

export const setAppWizardOpen = (isOpen: boolean): void => useAppWizard.setState({ isOpen });
