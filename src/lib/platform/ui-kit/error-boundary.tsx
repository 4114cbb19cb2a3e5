import { Component, type ErrorInfo, type ReactNode } from 'react';

export interface ErrorBoundaryProps {
  readonly children: ReactNode;
  /** Rendered instead of the children after an error. Defaults to nothing. */
  readonly fallback?: ReactNode | ((caught: CaughtError) => ReactNode);
  readonly onError?: ((error: unknown, componentStack: string) => void) | undefined;
}

export interface CaughtError {
  readonly error: unknown;
  /** Clears the error and renders the children again. */
  readonly resetError: () => void;
}

interface State {
  readonly caught: { readonly error: unknown } | null;
}

/** Catches and logs render errors, so that they don't unmount the rest of the page. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, State> {
  override state: State = { caught: null };

  static getDerivedStateFromError(error: unknown): State {
    return { caught: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logCapturedError(error);
    this.props.onError?.(error, componentStack ?? '');
  }

  override render(): ReactNode {
    const { caught } = this.state;
    const { children, fallback } = this.props;
    if (!caught) return children;
    if (typeof fallback !== 'function') return fallback;
    return fallback({ error: caught.error, resetError: () => this.setState({ caught: null }) });
  }
}

export const logCapturedError = (error: unknown): void => console.error('[kivo-desktop] captured:', error);
