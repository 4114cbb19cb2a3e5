import type { ShellPage } from './desktop-shell.ts';

/** The part of a page that is the same in every shell: whether it has an unused user action. */
export class UserActionTracker implements Pick<ShellPage, 'recordUserAction' | 'consumeUserAction'> {
  #hasUserAction = false;

  recordUserAction(): void {
    this.#hasUserAction = true;
  }

  consumeUserAction(): boolean {
    const hadUserAction = this.#hasUserAction;
    this.#hasUserAction = false;
    return hadUserAction;
  }
}
