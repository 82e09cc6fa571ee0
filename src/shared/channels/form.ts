/** One request channel: what the page sends and what it gets back. */
export interface Call<Argument, Answer> {
  argument: Argument;
  answer: Answer;
}

/** The plain answer of a request that can be refused: codes are lower-case snake_case. */
export type Refusal<Code extends string = string> = { ok: false; error: Code };
