export {
  bodyKind,
  type Internet,
  internet,
  type PublicRequest,
  publicAddresses,
  readBody,
  requestFrom,
} from './internal/public-request.ts';
export { isPublicAddress, publicUrl } from './internal/public-url.ts';
