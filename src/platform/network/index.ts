export { HttpWatch } from './internal/http-watch.ts';
export {
  bodyKind,
  checkedAddress,
  type Internet,
  internet,
  readBody,
  requestFrom,
} from './internal/public-request.ts';
export { isPublicAddress, publicUrl } from './internal/public-url.ts';
export { untilAborted } from './internal/until-aborted.ts';
