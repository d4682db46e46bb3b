import { signOut } from '#renderer/data/session.ts';
import { Button } from '#renderer/ui/controls.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { LoginForm } from './login-form.tsx';

/** Over the window as the user left it, so that nothing typed is lost. */
export function SignInAgain() {
  return (
    <Dialog open>
      <DialogContent showCloseButton={false} className="max-w-sm">
        <DialogHeader>
          <DialogTitle>Sign in again</DialogTitle>
          <DialogDescription>
            Your session has expired. Sign in to go on where you are.
          </DialogDescription>
        </DialogHeader>
        <LoginForm />
        <Button variant="ghost" size="sm" onClick={() => signOut()}>
          Sign out instead
        </Button>
      </DialogContent>
    </Dialog>
  );
}
