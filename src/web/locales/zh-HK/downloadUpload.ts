export default {
  download: '下載',
  upload: '上載',
  suMessage: '下載完成',
  errMessage: '暫無下載任務',
  errUploadMessage: '暫無上載任務',
  closeModal: '收起',
  speed: '速度',
  target: '目標',
  close: {
    tit: '取消任務',
    txt: '取消後將終止下載任務',
  },
};
