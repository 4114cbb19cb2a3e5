import { KeyedQueue } from '#base/keyed-queue.ts';

const queue = new KeyedQueue();

/** Serializes an app's work that loads a whole file. Thousands of concurrent calls would exhaust memory. */
export const withWholeFile = <T>(appId: string, work: () => Promise<T>): Promise<T> => queue.run(appId, work);
