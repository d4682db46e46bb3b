import { Suspense } from 'react';
import { useSession } from '#renderer/data/session.ts';
import { lazyScreen } from '#renderer/ui/screen.tsx';
import { Notices } from './frame/notices.tsx';
import { MainWindow } from './main-window.tsx';

export const loginScreen = lazyScreen(
  async () => (await import('./login/login-screen.tsx')).LoginScreen,
  () => ({}),
);

export function App() {
  const { userId, isLoading } = useSession();
  if (isLoading) return null;
  return (
    <div className="flex h-screen flex-col">
      <Notices />
      <div className="min-h-0 flex-1 overflow-y-auto">
        {/* The key: of another owner nothing may stay on the screen. */}
        {userId ? <MainWindow key={userId} userId={userId} /> : <SignedOut />}
      </div>
    </div>
  );
}

const SignedOut = () => (
  <Suspense fallback={null}>
    <DrawnLogin />
  </Suspense>
);

const DrawnLogin = () => loginScreen(null);
