export type DatabaseReply<Data> = {
  data: Data | null;
  error: { message: string; code?: string } | null;
};

/** What the hosted database answered, or its error as the sentence that screens show. */
export function dataOf<Data>({ data, error }: DatabaseReply<Data>): Data {
  if (error) throw new Error(error.message, { cause: error });
  return data as Data;
}
