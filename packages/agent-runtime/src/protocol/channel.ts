/**
 * What one message carries and who sends it. The types of its values live in `types`, which no channel ever
 * sets: whatever sends or receives the message takes them from there.
 */
interface Channel<Kind extends string, Types> {
  readonly kind: Kind;
  readonly types?: Types;
}

/** The page's values as the main process gets them: unknown, unless a guard has looked at them. */
type Unchecked<Args extends unknown[]> = { [Index in keyof Args]: unknown };

interface ArrivalCheck {
  accepts(value: unknown): boolean;
  /** What the page's call fails with. */
  refusal: string;
}

export interface RequestChannel<Args extends unknown[], Answer, Received extends unknown[]>
  extends Channel<'request', { args: Args; answer: Answer; received: Received }> {
  readonly check?: ArrivalCheck;
}

/** The page asks, the main process answers. A guard looks at the first value before any handler does. */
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

/** The page tells, nobody answers. */
export function message<Args extends unknown[] = []>(): Channel<
  'message',
  { args: Args; received: Unchecked<Args> }
> {
  return { kind: 'message' };
}

/** The main process tells the page. */
export function event<Payload = void>(): Channel<'event', { payload: Payload }> {
  return { kind: 'event' };
}

/** Between the main process and the previewed page; the app's own page takes no part. */
export function previewMessage<Payload>(): Channel<'preview', { payload: Payload }> {
  return { kind: 'preview' };
}
