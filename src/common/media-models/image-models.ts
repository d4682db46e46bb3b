import type { ImageModel, ImageRequest } from './media-model.ts';

const seedOf = ({ seed }: { seed?: number | undefined }) => (seed === undefined ? {} : { seed });

const nanoBananaInput = (request: ImageRequest, isEdit: boolean) => ({
  prompt: request.prompt,
  ...(isEdit && { image_urls: request.imageUrls }),
  num_images: request.count,
  aspect_ratio: request.aspectRatio,
  output_format: 'png',
  ...seedOf(request),
});

const SEEDREAM_SIZES: Readonly<Record<string, string>> = {
  '9:16': 'portrait_16_9',
  '16:9': 'landscape_16_9',
  '1:1': 'square_hd',
  '4:5': 'portrait_4_3',
};

const seedreamInput = (request: ImageRequest, isEdit: boolean) => ({
  prompt: request.prompt,
  ...(isEdit && { image_urls: request.imageUrls }),
  num_images: request.count,
  image_size: SEEDREAM_SIZES[request.aspectRatio],
  ...seedOf(request),
});

const nanoBananaEdit = {
  endpoint: 'fal-ai/nano-banana/edit',
  maxReferenceImages: 10,
  mapInput: (request: ImageRequest) => nanoBananaInput(request, true),
};

export const IMAGE_MODELS: readonly ImageModel[] = [
  {
    id: 'nano-banana',
    kind: 'image',
    label: 'Nano Banana',
    description: 'Keeps a creator’s face the same from photo to photo.',
    family: 'Google',
    endpoint: 'fal-ai/nano-banana',
    maxImages: 4,
    maxReferenceImages: 0,
    pricePerImage: 0.039,
    mapInput: (request) => nanoBananaInput(request, false),
    edit: nanoBananaEdit,
  },
  {
    id: 'nano-banana-edit',
    kind: 'image',
    label: 'Nano Banana Edit',
    description: 'New photos of the person in your reference photos.',
    family: 'Google',
    maxImages: 4,
    pricePerImage: 0.039,
    ...nanoBananaEdit,
    hidden: true,
  },
  {
    id: 'seedream-4.5',
    kind: 'image',
    label: 'Seedream 4.5',
    description: 'Sharp, detailed photos with natural light.',
    family: 'ByteDance',
    endpoint: 'fal-ai/bytedance/seedream/v4.5/text-to-image',
    maxImages: 4,
    maxReferenceImages: 0,
    pricePerImage: 0.04,
    mapInput: (request) => seedreamInput(request, false),
    edit: {
      endpoint: 'fal-ai/bytedance/seedream/v4.5/edit',
      maxReferenceImages: 10,
      mapInput: (request) => seedreamInput(request, true),
    },
  },
];
