import { LoginForm } from './login-form.tsx';
import { LoginShowcase } from './login-showcase.tsx';

export function LoginScreen() {
  return (
    <div className="flex min-h-screen">
      <main className="flex flex-1 flex-col items-center justify-center gap-6 p-8">
        <header className="grid w-full max-w-80 justify-items-start gap-1">
          <img src="/logo-dark.png" alt="Orvanta" className="mb-6 h-9" />
          <h1 className="text-title">Welcome back</h1>
          <p className="text-muted">Sign in to continue to your dashboard</p>
        </header>
        <LoginForm />
      </main>
      <aside
        aria-label="What Orvanta does"
        className="relative grid flex-1 place-items-center overflow-hidden border-l border-border p-8 max-lg:hidden"
      >
        <img
          src="/land-cover.png"
          alt=""
          className="absolute inset-0 size-full object-cover object-left"
        />
        <div className="absolute inset-0 bg-black/50" />
        <LoginShowcase />
      </aside>
    </div>
  );
}
