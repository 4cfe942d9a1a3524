export { attachedImages } from './internal/attached-images.ts';
export { imageCheckEntries } from './internal/entries.ts';
export { ImageCheckService } from './internal/image-check-service.ts';
export { appleImageEngine, type ImageEngine } from './internal/image-engine.ts';
