/**
 * Waits for `work`, but no more than `limit` milliseconds. Then it fails, and says what was
 * `missing`.
 */
export async function withTimeLimit<Result>(
  work: Promise<Result>,
  limit: number,
  missing: string,
): Promise<Result> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = new Promise<never>((_, reject) => {
    const fail = () => reject(new Error(`${missing} within ${limit / 1000} seconds.`));
    timer = setTimeout(fail, limit);
  });
  try {
    return await Promise.race([work, end]);
  } finally {
    clearTimeout(timer);
  }
}
