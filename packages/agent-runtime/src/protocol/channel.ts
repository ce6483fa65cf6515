/**
 * The direction and the value types of one kind of message. `types` has no value at run time: it only gives senders and
 * receivers their types.
 */
interface Channel<Kind extends string, Types> {
  readonly kind: Kind;
  readonly types?: Types;
}

/** The page's values as the main process receives them: unknown unless a guard has checked them. */
type Unchecked<Args extends unknown[]> = { [Index in keyof Args]: unknown };

interface ArrivalCheck {
  accepts(value: unknown): boolean;
  /** Error message for the page if the check fails. */
  refusal: string;
}

export interface RequestChannel<Args extends unknown[], Answer, Received extends unknown[]>
  extends Channel<'request', { args: Args; answer: Answer; received: Received }> {
  readonly check?: ArrivalCheck;
}

/**
 * A request from the page that the main process answers. If there is a guard, it checks the first value before the
 * handler runs.
 */
export function request<Args extends unknown[] = [], Answer = void>(): RequestChannel<
  Args,
  Answer,
  Unchecked<Args>
>;
export function request<Args extends [unknown], Answer = void>(
  accepts: (value: unknown) => value is Args[0],
  refusal: string,
): RequestChannel<Args, Answer, Args>;
export function request(accepts?: ArrivalCheck['accepts'], refusal = '') {
  return { kind: 'request', ...(accepts && { check: { accepts, refusal } }) };
}

/** A message from the page to the main process, without an answer. */
export function message<Args extends unknown[] = []>(): Channel<
  'message',
  { args: Args; received: Unchecked<Args> }
> {
  return { kind: 'message' };
}

/** A message from the main process to the page. */
export function event<Payload = void>(): Channel<'event', { payload: Payload }> {
  return { kind: 'event' };
}

/** A message between the main process and the previewed page, not the app's own page. */
export function previewMessage<Payload>(): Channel<'preview', { payload: Payload }> {
  return { kind: 'preview' };
}
