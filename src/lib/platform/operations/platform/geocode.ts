import { z } from 'zod';
import { geocodePlace } from '#infra/geocode/geocoder.ts';
import { defineOperation } from '../operation.ts';

export const geoGeocode = defineOperation({
  description:
    "Find the coordinates of a place name or address, for map markers. Use this instead of searching the web or guessing. Returns {found, results: [{name, lat, lng, type, importance?}]}, best match first. No result means that the place stays unverified: leave its coordinates empty, never invent them. Matching is fuzzy: check that a match's name mentions the place asked for and its city or region, and treat one that doesn't, especially with an importance under about 0.3, as a miss. Name one city or region per query, never several, and use the place's local language where possible.",
  paramsSchema: z.object({
    query: z.string().min(1).max(256).describe('Free-form place name or address.'),
    limit: z.int().min(1).max(5).default(3).describe('Most matches to return (default 3).'),
    language: z.string().max(16).default('en').describe("BCP 47 language of the result names, e.g. the app's locale."),
  }),
  outputSchema: z.object({
    found: z.boolean(),
    results: z.array(
      z.object({
        name: z.string(),
        lat: z.number(),
        lng: z.number(),
        type: z.string(),
        importance: z.number().optional(),
      }),
    ),
  }),
  async handler({ query, limit, language }) {
    const results = await geocodePlace(query, { limit, language });
    return { found: results.length > 0, results };
  },
});
