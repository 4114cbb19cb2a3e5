import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { Emitter } from '#base/emitter.ts';
import type { CloudUser } from '#rarezaz/shared/cloud.ts';
import { warnOnFailure } from '../background.ts';
import { readJsonFile, writeJsonFile } from '../json-file.ts';

const ProfileSchema = z.object({ name: z.string().nullable(), avatar: z.string().nullable() });
type Profile = Readonly<z.infer<typeof ProfileSchema>>;
const SIGNED_OUT: Profile = { name: null, avatar: null };

/** The name and picture of the signed-in user, remembered so that apps can open without waiting for the service. */
export class Account extends Emitter<{ changed: [] }> {
  readonly #file: string | undefined;
  #profile: Profile;

  /** Without a file, the profile is forgotten at exit. */
  constructor(file?: string) {
    super();
    this.#file = file;
    this.#profile = (file && ProfileSchema.safeParse(readJsonFile(file)).data) || SIGNED_OUT;
  }

  get profile(): Profile {
    return this.#profile;
  }

  remember(user: CloudUser | null): void {
    const profile = user ? { name: user.displayName || user.username, avatar: user.avatarUrl } : SIGNED_OUT;
    if (isDeepStrictEqual(profile, this.#profile)) return;
    this.#profile = profile;
    if (this.#file) this.#save(this.#file);
    this.emit('changed');
  }

  #save(file: string): void {
    void warnOnFailure('[cloud] the account was not remembered:', async () => {
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      writeJsonFile(file, this.#profile);
    });
  }
}
