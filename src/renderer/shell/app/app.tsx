import { lazy, Suspense } from 'react';
import { useSession } from '../session.ts';
import { MainWindow } from './main-window.tsx';

const LoginScreen = lazy(async () => ({
  default: (await import('../login-screen.tsx')).LoginScreen,
}));

export function App() {
  const { userId, isLoading } = useSession();
  if (isLoading) return null;
  if (userId) {
    // Of another owner nothing may stay on the screen.
    return <MainWindow key={userId} userId={userId} />;
  }
  return (
    <Suspense fallback={null}>
      <LoginScreen />
    </Suspense>
  );
}
