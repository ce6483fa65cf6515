import { appChannels } from './protocol/app';
import { cardChannels } from './protocol/cards';
import { chatChannels } from './protocol/chat';
import { learningChannels } from './protocol/learning';
import { previewChannels } from './protocol/preview';
import { projectChannels } from './protocol/projects';
import { skillChannels } from './protocol/skills';

/** Every message between the page, the main process and the previewed page. */
export const CHANNELS = {
  ...chatChannels,
  ...cardChannels,
  ...projectChannels,
  ...previewChannels,
  ...skillChannels,
  ...learningChannels,
  ...appChannels,
};

type Channels = typeof CHANNELS;
type Types<Key extends ChannelKey> = NonNullable<Channels[Key]['types']>;
type KeyOf<Kind extends string> = {
  [Key in ChannelKey]: Channels[Key]['kind'] extends Kind ? Key : never;
}[ChannelKey];

export type ChannelKey = keyof Channels;
export type RequestKey = KeyOf<'request'>;
export type MessageKey = KeyOf<'message'>;
export type EventKey = KeyOf<'event'>;

/** The IPC channel of each message. Two channels leave out the `GET_` of their keys. */
export const IPC_CHANNELS = Object.freeze(
  Object.fromEntries(
    Object.keys(CHANNELS).map((key) => {
      const name = key.replace(/^GET_(?=(?:OFFICE|MCP)_STATUS$)/, '');
      return [key, `zolt:${name.toLowerCase().replaceAll('_', '-')}`];
    }),
  ),
) as Readonly<Record<ChannelKey, string>>;

/** What the page sends with a request or a message. */
export type ArgsOf<Key extends RequestKey | MessageKey> = Types<Key>['args'];
export type AnswerOf<Key extends RequestKey> = Types<Key>['answer'];
/** The data of an event, or of a message between the main process and the previewed page. */
export type PayloadOf<Key extends Exclude<ChannelKey, RequestKey | MessageKey>> = Types<Key>['payload'];

/**
 * The main process's handlers for requests and messages from the page. Arguments that no guard has checked are
 * `unknown`. Each module provides some of the handlers, and together they cover all requests and messages.
 */
export type ChannelHandlers = {
  [Key in RequestKey]: (...args: Types<Key>['received']) => AnswerOf<Key> | Promise<AnswerOf<Key>>;
} & {
  [Key in MessageKey]: (...args: Types<Key>['received']) => void;
};

/** Sends an event to the page. */
export type SendToRenderer = <Key extends EventKey>(
  key: Key,
  ...payload: PayloadOf<Key> extends void ? [] : [PayloadOf<Key>]
) => void;
