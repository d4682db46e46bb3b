/** The settings of each kind of node, as the editor writes them. What was never set is absent. */

import type { Shot, StudioNodeKind } from '#common/studio-graph.ts';

/** The name that the user gave the node. */
type Named = { label?: string };

export type TextRole = 'script' | 'scene' | 'prompt';

export type Trim = { in?: number; out?: number };

type NodeSettings = {
  persona: { personaId?: string | null };
  text: { role?: TextRole; text?: string; shot?: Shot };
  captions: {
    hook?: string;
    /** The caption of each shot of the edit, in their order; empty for none. */
    lines?: string[];
    cta?: string;
  };
  upload: { assetId?: string; mimeType?: string; name?: string | null };
  app: {
    /** Of the App Store. */
    appId?: string | null;
    name?: string | null;
    iconUrl?: string | null;
    screenshotUrls?: string[];
    selectedIndex?: number;
  };
  image: {
    preset?: 'phone-in-hand';
    modelId?: string;
    prompt?: string;
    count?: number;
    aspectRatio?: string;
    /** Which of the photos that it made it passes on. */
    selectedIndex?: number;
    /** The App Store picture on the creator's phone. */
    appScreenshotIndex?: number;
  };
  video: {
    preset?: 'reaction';
    modelId?: string;
    prompt?: string;
    durationSec?: number;
    aspectRatio?: string;
    audio?: boolean;
    resolution?: string;
    /** "veo" when the video model speaks the script in a voice of its own. */
    voice?: string;
    voicePipeline?: string;
    voiceId?: string;
    speed?: number;
    motionBeats?: string[];
  };
  voiceover: { text?: string; voiceId?: string; speed?: number };
  music: { modelId?: string; prompt?: string; seconds?: number };
  /** Shots are named by the ids of their nodes. */
  sequence: {
    shotOrder?: string[];
    trims?: Record<string, Trim>;
    shotCaptions?: Record<string, string>;
    productShots?: string[];
    transition?: 'cut' | 'crossfade';
    voiceoverAfterShots?: number;
    addMusic?: boolean;
    musicVolume?: number;
    duckUnderSpeech?: boolean;
    phoneLook?: boolean;
    ctaLine?: string;
    endCardSeconds?: number;
  };
  output: { caption?: string; title?: string };
};

export type NodeData<Kind extends StudioNodeKind = StudioNodeKind> = NodeSettings[Kind] & Named;
