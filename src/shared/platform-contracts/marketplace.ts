/*
 * Declares how the marketplace is listed page by page and how a package is downloaded. A download
 * names the exact revision and hash and yields an install preview, not an installed app.
 */
import Type from 'typebox';
import { mutate, read } from '../sdk/contract.ts';
import { MarketplaceCategory, marketplacePageSchema } from '../sdk/contracts/apps.ts';
import { closed, IdText, Sha256 } from '../sdk/schemas.ts';
import { previewSchema } from './apps.ts';

export const marketplaceContracts = {
  'marketplace.list': read(
    closed({ after: Type.Optional(IdText), category: Type.Optional(MarketplaceCategory) }),
    marketplacePageSchema,
  ),
  'marketplace.download': mutate(closed({ appId: IdText, revision: Sha256, zipSha256: Sha256 }), previewSchema),
};
