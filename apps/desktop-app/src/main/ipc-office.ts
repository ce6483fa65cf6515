import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { Office } from './office/office';
import type { OpenAtLogin } from './system/open-at-login';

/** Handles the settings of the web office. */
export function officeHandlers(office: Office, openAtLogin: OpenAtLogin) {
  return {
    GET_OFFICE_STATUS: office.getOfficeStatus,
    GET_OPEN_AT_LOGIN: openAtLogin.isOpenAtLogin,
    SET_OPEN_AT_LOGIN(on) {
      openAtLogin.setOpenAtLogin(on === true);
      return openAtLogin.isOpenAtLogin();
    },
  } satisfies Partial<ChannelHandlers>;
}
