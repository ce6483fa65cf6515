import type { McpStatus, OfficeStatus, UsageSummary } from '@zolt/agent-runtime/protocol/app';
import { failureText } from '../failure-text';
import type { PageBase, PageModule } from '../page';
import { viewUsage } from './usage-view';

/** Shows how much the student has used, and whether other services are connected. */
export interface Usage {
  /** Requests and shows all values again. */
  syncUsage(): void;
}

export function createUsage(page: PageBase): PageModule<Usage> {
  const { zolt, t, el } = page;
  const refreshUsage = createRefresh(() => zolt.getUsage(), paintUsage);
  const refreshMcpStatus = createRefresh(() => zolt.getMcpStatus(), paintMcpStatus);
  const refreshOfficeStatus = createRefresh(() => zolt.getOfficeStatus(), paintOfficeStatus);
  let isTurnRunning = false;

  function syncUsage(): void {
    refreshUsage();
    refreshMcpStatus();
    refreshOfficeStatus();
  }

  function paintUsage(usage: UsageSummary | null): void {
    const view = usage && viewUsage(t, usage);
    el.settingsUsage.textContent = view?.value ?? t('usage.unavailable');
    el.usageMini.hidden = !view;
    el.usageWarning.hidden = !view?.warning;
    el.usageWarning.textContent = view?.warning ?? '';
    el.usageMiniValue.textContent = view?.value ?? '';
    el.usageMiniDetail.textContent = view?.detail ?? '';
    el.usageMiniMeter.hidden = !view?.meter;
    if (!view?.meter) return;
    const { pct, level } = view.meter;
    el.usageMiniMeter.ariaValueNow = String(pct);
    el.usageMiniMeter.ariaValueText = `${pct}%`;
    el.usageMiniFill.style.width = `${pct}%`;
    el.usageMiniFill.dataset.level = level;
  }

  function paintMcpStatus(status: McpStatus | null): void {
    el.settingsMcpItem.hidden = !status || status.servers.length === 0;
    if (!status) return;
    const { servers, tools, configPath, warnings } = status;
    const failed = servers.filter((server) => server.failed).length;
    el.settingsMcp.textContent =
      failed > 0
        ? t('mcp.someFailed', { failed, tools })
        : t('mcp.connected', { servers: servers.length, tools });
    el.settingsMcp.classList.toggle('warning', failed > 0);
    el.settingsMcpItem.title = [
      t('mcp.configPath', { path: configPath }),
      ...servers.map((server) => `· ${server.name}: ${server.tools}`),
      ...warnings,
    ].join('\n');
  }

  function paintOfficeStatus(status: OfficeStatus | null): void {
    el.settingsOffice.textContent =
      !status || status.state === 'failed'
        ? t('office.failed', { message: status ? failureText(t, status) : '?' })
        : t(status.state === 'open' ? 'office.open' : 'office.portTaken', { port: status.port });
  }

  return {
    verbs: { syncUsage },
    signInChanged: syncUsage,
    turnStarted() {
      isTurnRunning = true;
    },
    turnEnded() {
      if (isTurnRunning) refreshUsage();
      isTurnRunning = false;
    },
  };
}

/**
 * Returns a function that requests a value and paints it, or paints `null` after a failure. Only the newest request
 * counts, because an older answer may belong to another account.
 */
function createRefresh<Answer>(
  ask: () => Promise<Answer | null>,
  paint: (answer: Answer | null) => void,
): () => void {
  let requests = 0;
  return () => {
    const request = ++requests;
    const paintNewest = (answer: Answer | null) => {
      if (request === requests) paint(answer);
    };
    void ask().then(paintNewest, () => paintNewest(null));
  };
}
