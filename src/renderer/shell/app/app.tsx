import { lazy, Suspense } from 'react';
import { Notices } from '../frame/notices.tsx';
import { useSession } from '../session.ts';
import { MainWindow } from './main-window.tsx';

const LoginScreen = lazy(async () => ({
  default: (await import('../login-screen.tsx')).LoginScreen,
}));

export function App() {
  const { userId, isLoading } = useSession();
  if (isLoading) return null;
  return (
    <>
      {/* The key: of another owner nothing may stay on the screen. */}
      {userId ? <MainWindow key={userId} userId={userId} /> : <SignedOut />}
      <Notices />
    </>
  );
}

function SignedOut() {
  return (
    <Suspense fallback={null}>
      <LoginScreen />
    </Suspense>
  );
}
