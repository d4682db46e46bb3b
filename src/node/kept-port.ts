/** A loopback port that stays the same between starts, for whoever remembers an address. */

import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { parseRecord } from '#common/parse-record.ts';
import { readPrivateFile, writePrivateFile } from './private-files.ts';

/** Listens on the port that the file holds, or on a free one when something else has it now. */
export async function listenOnKeptPort(file: string): Promise<{ server: Server; port: number }> {
  const kept = Number(parseRecord(readPrivateFile(file) ?? '')?.port ?? 0);
  // Whoever calls before somebody answers there can be handed on.
  const server = createServer({ pauseOnConnect: true });
  try {
    await listen(server, kept);
  } catch {
    await listen(server, 0);
  }
  const { port } = server.address() as { port: number };
  if (port !== kept) writePrivateFile(file, JSON.stringify({ port }));
  return { server, port };
}

function listen(server: Server, port: number): Promise<unknown> {
  server.listen(port, '127.0.0.1');
  return once(server, 'listening');
}
