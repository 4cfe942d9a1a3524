export { isPublicAddress, publicUrl } from './internal/public-url.ts';
