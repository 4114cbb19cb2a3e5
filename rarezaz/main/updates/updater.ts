import type { UpdateState } from '#rarezaz/shared/update-state.ts';
import { notAvailable, RouteError } from '../errors.ts';

/** Keeps the host itself up to date. A host that runs from its sources never updates itself. */
export class HostUpdater {
  readonly state: UpdateState = { phase: 'unsupported', reason: 'unpackaged' };

  start(): void {}

  checkSoon(): void {}

  async check(_manual: boolean): Promise<UpdateState> {
    return this.state;
  }

  /** Shows the update window, and checks where that can be done. */
  checkInteractive(): void {
    throw notAvailable('the update window');
  }

  install(): void {
    throw new RouteError('no update is ready to install', 409, 'update_not_ready');
  }

  async moveToApplications(_confirmed: boolean): Promise<boolean> {
    return false;
  }
}
