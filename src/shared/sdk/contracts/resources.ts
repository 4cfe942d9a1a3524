import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, IdText, PageLimit } from '../schemas.ts';

/** The connections that the caller may use for one action. */
export const resourcesContracts = {
  'resources.list': read(
    closed({ action: IdText, limit: Type.Optional(PageLimit) }),
    closed({
      resources: Type.Array(
        closed({
          id: Type.String(),
          connectorId: Type.String(),
          name: Type.String(),
          isDefault: Type.Boolean(),
        }),
        { maxItems: 100 },
      ),
      complete: Type.Boolean(),
    }),
  ),
};
