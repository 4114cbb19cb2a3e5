import { z } from 'zod';
import { ActionList } from '../primitives/actions.ts';

const MINUTES_PER_DAY = 24 * 60;

export const ScheduleCadenceSchema = z
  .object({
    kind: z.enum(['daily', 'hourly', 'everyNMinutes']),
    /** The minute of the day ("daily") or of the hour ("hourly"). */
    atMinuteUtc: z.int().min(0).optional(),
    /** Several minutes of the day. */
    atMinutesUtc: z
      .array(
        z
          .int()
          .min(0)
          .max(MINUTES_PER_DAY - 1),
      )
      .min(1)
      .max(24)
      .optional(),
    everyMinutes: z.int().min(1).optional(),
  })
  .superRefine((cadence, ctx) => {
    if (cadence.kind === 'everyNMinutes' && cadence.everyMinutes === undefined) {
      ctx.addIssue({
        code: 'custom',
        path: ['everyMinutes'],
        message: "cadence kind 'everyNMinutes' requires 'everyMinutes'.",
      });
    }
    if (cadence.atMinutesUtc !== undefined && cadence.kind !== 'daily') {
      ctx.addIssue({
        code: 'custom',
        path: ['atMinutesUtc'],
        message: "'atMinutesUtc' (multiple daily fire points) is only valid on kind 'daily'.",
      });
    }
  });
export type ScheduleCadence = z.infer<typeof ScheduleCadenceSchema>;

/** A task that recurs while no viewer is present. */
export const ScheduleSchema = z.object({
  id: z.string(),
  description: z.string(),
  cadence: ScheduleCadenceSchema,
  /** For display only: cadence times are UTC. */
  timezone: z.string().optional(),
  actions: ActionList,
});
export type Schedule = z.infer<typeof ScheduleSchema>;
