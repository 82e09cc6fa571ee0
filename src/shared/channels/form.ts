/** The types of a request channel: what the page sends and what it receives. */
export interface Call<Argument, Answer> {
  argument: Argument;
  answer: Answer;
}

/** The response to a request that was rejected. Codes are in snake_case. */
export type Refusal<Code extends string = string> = { ok: false; error: Code };
