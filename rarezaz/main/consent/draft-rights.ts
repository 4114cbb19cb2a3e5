import { pickAppName } from '#i18n/localized.ts';
import type { AppMeta } from '#platform/dsl/document/app-meta.ts';
import type { AppSpec } from '#platform/dsl/document/app-spec.ts';
import type { AppAbility, FailedInstall } from '#rarezaz/shared/installed-app.ts';
import { makeT } from '../i18n.ts';
import { installFailure } from '../install-failure.ts';
import { abilitiesOf, withoutAbilities } from './abilities.ts';
import { ask, quotable } from './ask.ts';
import { type Approval, addedAbilities, CANCELLED, type QuestionServices } from './install-question.ts';

/**
 * Decides what the drafts of the user's own apps may do here. The Builder's model reads strangers' texts, too, so the user
 * is asked about each right that a draft adds. A draft is installed without the rights that they decline.
 */
export class DraftRights {
  readonly #services: QuestionServices;
  /** By app. */
  readonly #declined = new Map<string, ReadonlySet<AppAbility>>();
  /** By app: the newest draft from a turn. */
  readonly #newest = new Map<string, symbol>();

  constructor(services: QuestionServices) {
    this.#services = services;
  }

  /** Lets the user, who opens or installs the app, reconsider what they have declined before. */
  askAgain(appId: string): void {
    this.#declined.delete(appId);
  }

  ofSavedDraft(appId: string): Approval {
    return spec => this.#limit(appId, spec);
  }

  /** For a draft from a Builder turn. Of those that arrive while a question is open, only the last one counts. */
  ofBuiltDraft(appId: string): Approval {
    const draft = Symbol();
    this.#newest.set(appId, draft);
    return async spec => (this.#newest.get(appId) === draft ? this.#limit(appId, spec) : CANCELLED);
  }

  async #limit(appId: string, spec: AppSpec): Promise<AppSpec | FailedInstall> {
    const { apps, locale } = this.#services;
    const { meta } = spec;
    if (meta.id !== appId) {
      // It would get the data and the rights of another app.
      return installFailure(locale, 'invalid', 'unreadable', { reason: `The draft of ${appId} names ${meta.id}` });
    }
    const installed = await apps.get(appId);
    const added = addedAbilities([...(installed?.abilities ?? []), 'internet'], abilitiesOf(meta));
    let declined = this.#declined.get(appId) ?? new Set();
    const undecided = added.difference(declined);
    if (undecided.size > 0 && !(await this.#agrees(meta, undecided))) {
      declined = declined.union(undecided);
      this.#declined.set(appId, declined);
    }
    const withheld = added.intersection(declined);
    return withheld.size === 0 ? spec : { ...spec, meta: withoutAbilities(meta, withheld) };
  }

  #agrees(meta: AppMeta, added: ReadonlySet<AppAbility>): Promise<boolean> {
    const t = makeT(this.#services.locale);
    const text = (key: string, values?: Record<string, string>) => t(`rarezaz.installQuestion.${key}`, values);
    const detail = [...Array.from(added, ability => `• ${text(`ability.${ability}`)}`), '', text('draft.declined')];
    const message = text('draft.message', { name: quotable(pickAppName(meta)) });
    return ask(this.#services, message, detail.join('\n'), text('draft.allow'));
  }
}
