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
      {userId ? (
        // Of another owner nothing may stay on the screen.
        <MainWindow key={userId} userId={userId} />
      ) : (
        <Suspense fallback={null}>
          <LoginScreen />
        </Suspense>
      )}
      {/* Also without a session: a damaged file may be why there is none. */}
      <Notices />
    </>
  );
}
