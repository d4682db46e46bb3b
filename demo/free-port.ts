import { once } from 'node:events';
import { createServer } from 'node:net';

/** Systems give out higher ones by themselves, and one could be gone before its server starts. */
const [FIRST, COUNT] = [10_000, 20_000];

/** Processes that run side by side begin apart. */
let next = process.pid * 97;

/** For a server that another process starts later. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = FIRST + (next++ % COUNT);
    const server = createServer().listen(port, '127.0.0.1');
    try {
      await once(server, 'listening');
    } catch {
      continue;
    }
    server.close();
    await once(server, 'close');
    return port;
  }
}
