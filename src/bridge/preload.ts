/** The page's half of the desktop host: one file that the desktop loads in front of the page. */
import { contextBridge, ipcRenderer, webUtils } from 'electron';
import { createChannel } from './channel.ts';
import { pressAgain } from './frame-keys.ts';
import { bridgeObject } from './object.ts';

const { call, listen, receive } = createChannel(message => ipcRenderer.send('call', message));
ipcRenderer.on('answer', (_event, message) => receive(message));
ipcRenderer.on('key', (_event, key) => pressAgain(key));

// The scheme belongs to this program alone, so the address needs no secret. The page's scripts run after this event.
document.addEventListener(
  'readystatechange',
  () => {
    document.documentElement.dataset.media = '/media/';
  },
  { once: true },
);

contextBridge.exposeInMainWorld(
  'talvero',
  bridgeObject({
    call,
    listen,
    listening: () => void call('host.listening', []),
    localeData: () => ipcRenderer.sendSync('locale-data'),
    pathForFile: file => webUtils.getPathForFile(file),
  }),
);
