import { oneAtATime } from '#base/keyed-queue.ts';

/** Work that holds a whole file. An app can ask for thousands at once, which together would fill the memory. */
export const withWholeFile = <T>(appId: string, work: () => Promise<T>): Promise<T> =>
  oneAtATime(`whole-file:${appId}`, work);
