import { RotateCw } from 'lucide-react';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button } from './controls.tsx';
import { cx } from './cx.ts';
import { ScreenLoadError } from './screen.tsx';
import { ErrorState } from './states.tsx';

type ErrorBoundaryProps = {
  title?: string;
  className?: string;
  /** A change of it forgets the error. */
  resetKey?: unknown;
  children: ReactNode;
};

type ErrorBoundaryState = { error: Error | null; resetKey: unknown };

/** Keeps a page that fails to draw from taking the window along. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { error: null, resetKey: this.props.resetKey };

  static getDerivedStateFromError(thrown: unknown): Partial<ErrorBoundaryState> {
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) };
  }

  static getDerivedStateFromProps(
    { resetKey }: ErrorBoundaryProps,
    state: ErrorBoundaryState,
  ): Partial<ErrorBoundaryState> | null {
    return Object.is(resetKey, state.resetKey) ? null : { error: null, resetKey };
  }

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo): void {
    console.error('[renderer] page crashed', thrown, componentStack);
    if (thrown instanceof ScreenLoadError) thrown.forget();
  }

  override render(): ReactNode {
    const { error } = this.state;
    if (!error) return this.props.children;
    return (
      <div className={cx('grid place-items-center p-6', this.props.className)}>
        <ErrorState
          title={this.props.title ?? 'This page hit an error'}
          description="Something on this page failed to render. Reload the window or try again."
          error={error}
          onRetry={() => this.setState({ error: null })}
          action={
            <Button variant="outline" size="sm" onClick={() => location.reload()}>
              <RotateCw aria-hidden />
              Reload
            </Button>
          }
        />
      </div>
    );
  }
}
