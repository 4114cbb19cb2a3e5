import { KeyedQueue } from '#base/keyed-queue.ts';

const queue = new KeyedQueue();

/** Work that holds a whole file. An app can ask for thousands at once, which together would fill the memory. */
export const withWholeFile = <T>(appId: string, work: () => Promise<T>): Promise<T> => queue.run(appId, work);
