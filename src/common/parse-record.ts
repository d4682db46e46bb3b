import { asRecord, type LooseRecord } from './loose-values.ts';

/** The record that a JSON text holds, or null. The parser's own message would quote the text. */
export function parseRecord(text: string): LooseRecord | null {
  try {
    return asRecord(JSON.parse(text));
  } catch {
    return null;
  }
}
