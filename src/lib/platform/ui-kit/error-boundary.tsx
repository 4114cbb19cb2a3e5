import { Component, type ErrorInfo, type ReactNode } from 'react';

export interface ErrorBoundaryProps {
  readonly children: ReactNode;
  /** What stands in place of the children after a failure; nothing when absent. */
  readonly fallback?: ReactNode | ((caught: CaughtError) => ReactNode);
  /** Gets the chain of components that led to the failure. */
  readonly onError?: ((error: unknown, componentStack: string) => void) | undefined;
}

export interface CaughtError {
  readonly error: unknown;
  /** Draws the children again. */
  readonly resetError: () => void;
}

interface State {
  readonly caught: { readonly error: unknown } | null;
}

/** Keeps a failure while drawing from taking down more than its own part of the page. */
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
