/** One request channel: what the page sends and what it gets back. */
export interface Call<Argument, Answer> {
  argument: Argument;
  answer: Answer;
}

/** The plain answer of a request that can be refused: codes are lower-case snake_case. */
export type Refusal<Code extends string = string> = { ok: false; error: Code };

/** A channel whose service is not there yet: it has no answer, so that nothing can come to rely on one. */
export type Unbuilt = Call<unknown, never>;
