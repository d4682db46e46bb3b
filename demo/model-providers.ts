/** The five model providers, each at an address of its own, with one key that all of them accept. */

import { setTimeout as wait } from 'node:timers/promises';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { asArray, asRecord, type LooseRecord } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { googleErrorBody } from './google-answers.ts';
import { anthropicMessages } from './models/anthropic-messages.ts';
import { agreedTo } from './models/change-talk.ts';
import { chatCompletions } from './models/chat-completions.ts';
import {
  type Answer,
  type Conversation,
  ModelFailure,
  type ModelProvider,
  type Protocol,
  type StreamEvent,
} from './models/conversation.ts';
import { embed } from './models/embeddings.ts';
import { gemini } from './models/gemini.ts';
import { openaiResponses } from './models/openai-responses.ts';
import { DEFAULT_RULES, type Rule } from './models/rules.ts';
import { type DemoService, startService } from './service.ts';

export type ModelProviders = Record<ModelProvider, DemoService> & {
  /** Points the real clients here. */
  variables: Record<string, string>;
  /** Accepted by every provider; any other key is a wrong one. */
  apiKey: string;
  /** Asked before the rules that answer by themselves; put your own in front. */
  rules: Rule[];
  /** Every request that reached a model, in order. */
  conversations: Conversation[];
  close: () => Promise<void>;
};

type ModelProviderOptions = {
  /** Milliseconds between the pieces of a streamed answer. */
  paceMs?: number;
  /** How much a model can read at once. */
  contextTokens?: number;
};

type Env = { Bindings: HttpBindings };
type Handler = (c: Context<Env>) => Promise<Response>;

const API_KEY = 'lanternrow-model-key';

export async function startModelProviders({
  paceMs = 0,
  contextTokens = 200_000,
}: ModelProviderOptions = {}): Promise<ModelProviders> {
  const rules: Rule[] = [];
  const conversations: Conversation[] = [];

  async function answer(conversation: Conversation): Promise<Answer> {
    conversations.push(conversation);
    if (conversation.inputTokens > contextTokens) {
      const { inputTokens } = conversation;
      throw new ModelFailure(
        400,
        `The prompt is too long: ${inputTokens} tokens > ${contextTokens} maximum.`,
      );
    }
    for (const rule of rules) {
      const answered = await rule(conversation);
      if (answered) return answered;
    }
    const agreed = agreedTo(conversation);
    if (agreed) return agreed;
    // What else the application adds to the owner's words is no part of the question.
    const question = conversation.question.replace(/\n\n\[The owner[\s\S]*$/, '');
    for (const rule of DEFAULT_RULES) {
      const answered = await rule({ ...conversation, question });
      if (answered) return answered;
    }
    return { text: '' };
  }

  const converse =
    (provider: ModelProvider, protocol: Protocol): Handler =>
    async (c) => {
      const text = await c.req.text();
      const body = asRecord(JSON.parse(text)) ?? {};
      // Google names the model and the way of answering in the address.
      const [model = '', method] = (c.req.param('model') ?? String(body.model)).split(':');
      const inputTokens = Math.ceil(text.length / 4);
      const conversation = { ...protocol.read(body), provider, model, inputTokens };
      const answered = await answer(conversation);
      return body.stream === true || method === 'streamGenerateContent'
        ? streamed(protocol.events(answered, conversation), paceMs)
        : Response.json(protocol.message(answered, conversation));
    };

  const start = (provider: ModelProvider, routes: Record<string, Handler>) => {
    const app = new Hono<Env>();
    app.use(async (c, next) => {
      if (keyOf(c) === API_KEY) return next();
      return refusal(
        provider,
        new ModelFailure(provider === 'google' ? 400 : 401, WRONG_KEY[provider]),
      );
    });
    for (const [path, handler] of Object.entries(routes)) app.post(path, handler);
    app.onError((error) => {
      if (error instanceof ModelFailure) return refusal(provider, error);
      return refusal(
        provider,
        new ModelFailure(400, `The request can't be read: ${error.message}`),
      );
    });
    return startService(app, (status) =>
      errorBody(provider, status, FAILURES[status] ?? 'Failed.'),
    );
  };

  const [openai, anthropic, google, moonshot, deepseek] = await Promise.all([
    start('openai', {
      '/v1/responses': converse('openai', openaiResponses),
      '/v1/chat/completions': converse('openai', chatCompletions),
      '/v1/embeddings': openaiEmbeddings,
    }),
    start('anthropic', { '/v1/messages': converse('anthropic', anthropicMessages) }),
    start('google', {
      '/v1beta/models/:model{.+:batchEmbedContents}': googleEmbeddings,
      '/v1beta/models/:model{.+:embedContent}': googleEmbeddings,
      '/v1beta/models/:model': converse('google', gemini),
    }),
    start('moonshot', { '/v1/chat/completions': converse('moonshot', chatCompletions) }),
    start('deepseek', { '/v1/chat/completions': converse('deepseek', chatCompletions) }),
  ]);
  const services = { openai, anthropic, google, moonshot, deepseek };
  return {
    ...services,
    variables: addressVariables({
      openai: openai.address,
      anthropic: anthropic.address,
      google: google.address,
      moonshot: moonshot.address,
      deepseek: deepseek.address,
    }),
    apiKey: API_KEY,
    rules,
    conversations,
    close: async () => {
      await Promise.all(Object.values(services).map((service) => service.close()));
    },
  };
}

function keyOf(c: Context): string | undefined {
  const bearer = c.req.header('authorization')?.replace(/^Bearer /, '');
  return bearer ?? c.req.header('x-api-key') ?? c.req.header('x-goog-api-key');
}

function streamed(events: readonly StreamEvent[], paceMs: number): Response {
  const encoder = new TextEncoder();
  const waiting = events.values();
  const body = new ReadableStream({
    pull: async (controller) => {
      const next = waiting.next();
      if (next.done) return controller.close();
      const { event, data } = next.value;
      const text = typeof data === 'string' ? data : JSON.stringify(data);
      if (paceMs > 0) await wait(paceMs);
      controller.enqueue(encoder.encode(`${event ? `event: ${event}\n` : ''}data: ${text}\n\n`));
    },
  });
  return new Response(body, { headers: { 'content-type': 'text/event-stream' } });
}

const openaiEmbeddings: Handler = async (c) => {
  const body = asRecord(await c.req.json()) ?? {};
  const texts = Array.isArray(body.input) ? body.input.map(String) : [String(body.input)];
  const dimensions = typeof body.dimensions === 'number' ? body.dimensions : undefined;
  const tokens = Math.ceil(texts.join('').length / 4);
  return c.json({
    object: 'list',
    model: body.model,
    data: texts.map((text, index) => {
      const vector = embed(text, dimensions);
      const isPacked = body.encoding_format === 'base64';
      const embedding = isPacked
        ? Buffer.from(new Float32Array(vector).buffer).toString('base64')
        : vector;
      return { object: 'embedding', index, embedding };
    }),
    usage: { prompt_tokens: tokens, total_tokens: tokens },
  });
};

const googleEmbeddings: Handler = async (c) => {
  const body = asRecord(await c.req.json()) ?? {};
  const embedding = (request: LooseRecord | null) => {
    const parts = asArray(asRecord(request?.content)?.parts);
    const text = parts.map((part) => String(asRecord(part)?.text ?? '')).join(' ');
    const dimensions = Number(request?.outputDimensionality ?? 3072);
    return { values: embed(text, dimensions) };
  };
  return c.json(
    Array.isArray(body.requests)
      ? { embeddings: body.requests.map((request) => embedding(asRecord(request))) }
      : { embedding: embedding(body) },
  );
};

const WRONG_KEY: Readonly<Record<ModelProvider, string>> = {
  openai: 'Incorrect API key provided.',
  anthropic: 'invalid x-api-key',
  google: 'API key not valid. Please pass a valid API key.',
  moonshot: 'Invalid Authentication',
  deepseek: 'Authentication Fails, Your api key is invalid',
};

/** What the failures say that a test orders by their status. */
const FAILURES: Readonly<Record<number, string>> = {
  400: 'The request is invalid.',
  401: 'Authentication failed.',
  402: 'Insufficient Balance',
  429: 'Rate limit reached.',
  500: 'The server had an error while processing your request.',
  503: 'The service is temporarily unavailable.',
  529: 'Overloaded',
};

const ANTHROPIC_TYPES: Readonly<Record<number, string>> = {
  400: 'invalid_request_error',
  401: 'authentication_error',
  429: 'rate_limit_error',
  529: 'overloaded_error',
};

function refusal(provider: ModelProvider, failure: ModelFailure): Response {
  const { status, message, retryAfter } = failure;
  const headers = new Headers(retryAfter === null ? {} : { 'retry-after': String(retryAfter) });
  return Response.json(errorBody(provider, status, message), { status, headers });
}

function errorBody(provider: ModelProvider, status: number, message: string): unknown {
  if (provider === 'anthropic') {
    return { type: 'error', error: { type: ANTHROPIC_TYPES[status] ?? 'api_error', message } };
  }
  if (provider === 'google') return googleErrorBody(status, message);
  return { error: { message, type: 'api_error', param: null, code: null } };
}
